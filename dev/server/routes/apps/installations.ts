/*
 * Installs, updates, resumes and removes the apps of a bot. The handlers settle which release and
 * which installation a request means and refuse invalid ones; the work itself is then handed to
 * `setUpApp`, `updateApp` or `removeApp`. Installing and updating name an app by registry and app
 * id, while the other changes name an existing installation.
 */
import { pause } from '../../chat/pace'
import { Failure } from '../../core/failure'
import { dataPlane, del, get, post } from '../../core/route'
import {
  appList,
  findInstallation,
  installationOf,
  newInstallation,
  removalPreview,
} from '../../world/apps/installations'
import { releaseOf } from '../../world/apps/marketplace'
import { removeApp, setUpApp, updateApp } from '../../world/apps/operations'
import { toolCopies } from '../../world/apps/tools'

const MANAGE = { needs: 'manage' } as const
const CHECK_MS = 700

export default dataPlane(
  get('/bots/{bot_id}/apps', MANAGE, ({ state, bot }) => appList(state, bot)),

  post('/bots/{bot_id}/apps/check-updates', MANAGE, async ({ state, bot }) => {
    // The list is built after the wait, so it shows changes made in the meantime.
    await pause(state, CHECK_MS, state.uptime)
    return appList(state, bot)
  }),

  post('/bots/{bot_id}/apps', MANAGE, (call) => {
    const { registry_id, app_id, revision } = call.body('registry_id', 'app_id', 'revision')
    const release = releaseOf(registry_id, app_id, revision)
    // Installing an app that the bot already has goes on with the existing installation instead of
    // adding a second.
    const installation =
      findInstallation(call.state, call.bot.id, release) ?? newInstallation(call.bot.id, release)
    // Set for a reused installation too: once asked for by a user, it no longer counts as
    // automatic.
    installation.isAutomatic = false
    return setUpApp(call, installation, revision)
  }),

  post('/bots/{bot_id}/apps/update', MANAGE, (call) => {
    const { state, bot } = call
    const { registry_id, app_id, release = false, dependencies = [] } = call.body('registry_id', 'app_id')
    const app = releaseOf(registry_id, app_id)
    const known = findInstallation(state, bot.id, app)
    // An app that was only discovered by its tool gets its installation now.
    if (!known && !toolCopies(state, bot.id).has(app_id)) throw new Failure(404, 'app.not_found')
    // The request has to ask for something, and for nothing foreign to the app. No `release` and
    // an empty `dependencies` gives 400, and so does one id that the app doesn't list, even next
    // to `release: true`.
    const isValid =
      (release || dependencies.length > 0) && dependencies.every((id) => app.dependencies.includes(id))
    if (!isValid) throw new Failure(400, 'app.request_invalid')
    return updateApp(call, known ?? newInstallation(bot.id, app), release, dependencies)
  }),

  post('/bots/{bot_id}/apps/{installation_id}/resume', MANAGE, (call) =>
    setUpApp(call, installationOf(call.state, call.bot.id, call.params.installation_id)),
  ),
  get('/bots/{bot_id}/apps/{installation_id}/removal-preview', MANAGE, ({ state, bot, params }) =>
    removalPreview(state, installationOf(state, bot.id, params.installation_id)),
  ),
  del('/bots/{bot_id}/apps/{installation_id}', MANAGE, (call) =>
    removeApp(
      call,
      installationOf(call.state, call.bot.id, call.params.installation_id),
      call.query.get('remove_unreferenced_required') === 'true',
    ),
  ),
)
