/** The apps that bots have, and how the server lists them. */
import { randomUUID } from 'node:crypto'
import type { AppConnectorRef, AppInstallation, AppRemovalPreview, BotAppList } from '@tavro/sdk'
import { Failure } from '../../core/failure'
import { slice, type State } from '../../core/state'
import { stableId } from '../../seed/sections'
import { type Bot, botIds } from '../bots'
import { connectionsOf } from '../connectors'
import { CURRENT_RELEASES, EARLIER_RELEASES, type Release, releaseOf, requiredAppsOf } from './marketplace'
import { isInProgress, toolCopies, toolOf, toolRecord, workspaceStateOf } from './tools'

/**
 * Operations change these objects in place and compare them by identity, so pass on the stored
 * object and not a copy.
 */
export interface Installation {
  id: string
  botId: string
  registryId: string
  appId: string
  revision: string
  /** Empty at rest: the status then follows from the app's tools and connections. */
  status: '' | 'installing' | 'updating' | 'removing' | 'failed'
  /** Installed only because another app requires it. */
  isAutomatic?: boolean
  errorCode?: string
  requestId?: string
}

/**
 * Only builds the record; the caller has to add it to the slice. The random id sets it apart from
 * seeded installations, whose ids are derived from bot and app.
 */
export const newInstallation = (botId: string, { registry_id, app_id, revision }: Release): Installation => ({
  id: randomUUID(),
  botId,
  registryId: registry_id,
  appId: app_id,
  revision,
  status: '',
})

function seeded(bot: keyof typeof botIds, appId: string, releases = CURRENT_RELEASES): Installation {
  // The app must exist in the given releases, or the destructuring throws while seeding. Passing
  // the earlier releases seeds an app that has an update waiting, as with `sheets`.
  const { registry_id, revision } = releases.find((app) => app.app_id === appId)!
  return {
    id: stableId(`app ${bot} ${appId}`),
    botId: botIds[bot],
    registryId: registry_id,
    appId,
    revision,
    status: '',
  }
}

export const installations = slice(
  'app-installations',
  () =>
    new Set([
      seeded('atlas', 'issue-keeper'),
      seeded('atlas', 'room-finder'),
      seeded('atlas', 'codex'),
      seeded('mira', 'inbox-triage'),
      seeded('mira', 'sheets', EARLIER_RELEASES),
      seeded('mira', 'clip-cutter'),
      seeded('juno', 'proofreader'),
    ]),
  {
    // An installation restored in the middle of an operation is marked as failed. If it kept its
    // running status, operate would refuse each new attempt with `app.busy`.
    onRestore(all) {
      for (const each of [...all].filter(isInProgress))
        Object.assign(each, { status: 'failed', errorCode: 'app.operation_failed' })
    },
  },
)

export const installationsOf = (state: State, botId: string) =>
  [...installations(state)].filter((each) => each.botId === botId)

export function installationOf(state: State, botId: string, id: string): Installation {
  const found = installationsOf(state, botId).find((each) => each.id === id)
  if (!found) throw new Failure(404, 'app.not_found')
  return found
}

/**
 * Ignores the revision, so an app installed at its earlier release also counts as present.
 */
export const findInstallation = (state: State, botId: string, { registry_id, app_id }: Release) =>
  installationsOf(state, botId).find(
    ({ registryId, appId }) => registryId === registry_id && appId === app_id,
  )

/**
 * Throws a 404 when the stored revision matches neither the current nor the earlier release.
 */
export const installedRelease = ({ registryId, appId, revision }: Installation) =>
  releaseOf(registryId, appId, revision)

/**
 * Leaves out the installation itself by identity. What remains decides whether a tool or
 * connection is shared.
 */
const otherReleases = (state: State, own: Installation) =>
  installationsOf(state, own.botId)
    .filter((each) => each !== own)
    .map(installedRelease)

/** A bot has one connection of each type, which all its apps share. */
export function connectorRefs(state: State, installation: Installation): AppConnectorRef[] {
  return installedRelease(installation).connectors.map(({ type, required }) => {
    const connector = connectionsOf(state, installation.botId).find(
      ({ connector_type }) => connector_type === type,
    )
    // A connection that exists but is not active needs signing in again, just like a missing one.
    // Its id is still passed along.
    const status = connector?.status === 'active' ? 'linked' : 'needs_auth'
    return { type, required, status, connection_id: connector?.connection_id, connector }
  })
}

export function installationRecord(state: State, installation: Installation): AppInstallation {
  const release = installedRelease(installation)
  // Without a revision this finds the current release, which the client can compare with the
  // installed one to offer an update.
  const current = releaseOf(installation.registryId, installation.appId)
  const others = otherReleases(state, installation)
  const connectors = connectorRefs(state, installation)
  // Counts as shared only if another app names the tool itself. A tool that another app needs
  // merely as a prerequisite is not shared.
  const dependencies = release.dependencies.map((id) => ({
    id,
    shared: others.some((other) => other.dependencies.includes(id)),
    dependency: toolRecord(state, installation.botId, id),
  }))
  // Optional connectors do not count, and an app that needs nothing is whole at once. The seeded
  // `clip-cutter` is partial because its `ffmpeg` has no installed version, while `sheets` is
  // whole with an older Python.
  const isWhole =
    dependencies.every(({ dependency }) => dependency.installed_version) &&
    connectors.every(({ required, status }) => !required || status === 'linked')
  // The release is spread first so that the detailed dependencies and connectors replace its plain
  // lists. A stored status, such as `failed`, wins over the derived one.
  return {
    ...release,
    installation_id: installation.id,
    status: installation.status || (isWhole ? 'installed' : 'partial'),
    available_version: current.version,
    available_revision: current.revision,
    last_error_code: installation.errorCode,
    request_id: installation.requestId,
    dependencies,
    connectors,
  }
}

export function appList(state: State, bot: Bot): BotAppList {
  const items = installationsOf(state, bot.id).map((each) => installationRecord(state, each))
  // A tool that no app brought is listed as the app of its own name, where there is one.
  for (const [id, copy] of toolCopies(state, bot.id)) {
    const app = CURRENT_RELEASES.find(({ app_id }) => app_id === id)
    // For the seeded `atlas` this adds `claude-code`: `node` has no app of its name, and `codex`
    // is already listed as an installed app. These entries carry no installation id.
    if (!app || !copy.installed_version || items.some(({ app_id }) => app_id === id)) continue
    const { registry_id, app_id, name, description } = app
    const dependencies = [{ id, dependency: toolRecord(state, bot.id, id) }]
    items.push({ registry_id, app_id, name, description, status: 'discovered', dependencies })
  }
  return { items, workspace_state: workspaceStateOf(state, bot) }
}

/** The apps that came along with this one, and that no other app requires. */
export function unreferencedApps(state: State, installation: Installation): Installation[] {
  const others = installationsOf(state, installation.botId).filter((each) => each !== installation)
  // Looks at direct requirements alone, not at what a required app might require in turn.
  const requires = (user: Installation, { appId }: Installation) =>
    requiredAppsOf(user.appId).some(({ app_id }) => app_id === appId)
  // With Slide deck and Welcome guide both installed, removing the deck releases an automatic
  // `proofreader` but not `glossary`, which the guide requires too. An app that the user installed
  // separately is not automatic and stays.
  return others.filter(
    (app) => app.isAutomatic && requires(installation, app) && !others.some((other) => requires(other, app)),
  )
}

/**
 * Changes nothing. removeApp carries out these same actions, so what the user is shown and what
 * happens follow one set of rules.
 */
export function removalPreview(state: State, installation: Installation) {
  const { dependencies } = installedRelease(installation)
  const others = otherReleases(state, installation)
  const copies = toolCopies(state, installation.botId)

  function reasonToKeep(id: string) {
    // The order decides which reason is reported: a tool that another app names is `shared` even
    // if its copy is absent.
    if (others.some((other) => other.dependencies.includes(id))) return 'shared'
    if (!copies.has(id)) return 'absent'
    // Tools that belong to this app do not hold back each other. If `codex` is in the workspace,
    // removing Release notes keeps `node` as `required`, since `codex` needs it.
    const staying = [...copies.keys()].filter((other) => !dependencies.includes(other))
    return staying.some((other) => toolOf(other).requires.includes(id)) ? 'required' : undefined
  }

  // A tool goes only when there is no reason to keep it. Connectors without a connection are left
  // out, as there is nothing to disconnect.
  return {
    dependencies: dependencies.map((id) => ({
      id,
      action: reasonToKeep(id) ? 'keep' : 'remove',
      reason: reasonToKeep(id),
    })),
    connectors: connectorRefs(state, installation)
      .filter(({ connector }) => connector)
      .map(({ type = '' }) =>
        others.some((other) => other.connectors.some((each) => each.type === type))
          ? { type, action: 'keep', reason: 'shared' }
          : { type, action: 'disconnect' },
      ),
    required_apps: unreferencedApps(state, installation).map(({ appId }) => ({ app_id: appId })),
  } satisfies AppRemovalPreview
}
