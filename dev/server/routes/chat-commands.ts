/*
 * Runs the quick actions that a client offers as slash commands, and serves the skills catalog and
 * starter prompts of a bot. An action goes either to permissionResult, for a chat whose runtime
 * isn't the plain model, or to resultOf, and its outcome is wrapped in a command event. Refusals
 * raised while it runs become events too, instead of failing the request.
 */
import { randomUUID } from 'node:crypto'
import type { CommandEvent, CommandResult, CommandResultItem } from '@/store/chat/types'
import { permissionResult } from '../chat/agents/commands'
import { starterPrompts } from '../chat/prompts'
import { skills } from '../chat/skills'
import { stableId } from '../seed/sections'
import { Failure } from '../core/failure'
import { dataPlane, get, post } from '../core/route'
import { permissionsOn } from '../world/bots'
import { chatOf } from '../world/chats'

/**
 * Computed once when the module loads, and shared by the catalog route and the skill list.
 */
const usableSkills = skills.filter(({ state }) => state === 'enabled')

const skillRows = (): CommandResultItem[] =>
  usableSkills.map(({ name, display_name = name, description }) => ({
    id: name,
    title: display_name,
    description,
    kind: 'skill',
  }))

const quickAction = (id: string, title: string, description: string): CommandResultItem => ({
  id,
  title,
  description,
  kind: 'quick_action',
})

function resultOf(actionId: string, allowsSkills: boolean): CommandResult {
  if (actionId === 'help') {
    const list = quickAction('skill.list', '/skill list', 'Show skills available for this turn')
    return {
      kind: 'help',
      title: '/help',
      items: [quickAction('help', '/help', 'Show available quick actions'), ...(allowsSkills ? [list] : [])],
    }
  }
  if (actionId === 'skill.list' && allowsSkills) {
    return { kind: 'skill_list', title: '/skill list', items: skillRows() }
  }
  // An action that is neither help nor an allowed skill list ends here. The skill list gets its
  // own code, because it is known but was switched off by the caller.
  throw new Failure(
    400,
    actionId === 'skill.list' ? 'slash.skill_activation_unsupported' : 'slash.unsupported_in_web',
  )
}

const PROMPTS_SHOWN = 4

export default dataPlane(
  get('/bots/{bot_id}/skills/catalog', { needs: 'chat' }, () => ({ skills: usableSkills })),

  post('/bots/{bot_id}/quick-actions/execute', { needs: 'chat' }, (call): CommandEvent => {
    const { action_id, params, ...asked } = call.body('action_id')
    // The order of the spread matters: an invocation_id from the body replaces the random one,
    // while action_id, bot_id and terminal come later and can't be overridden by the body.
    const about = { invocation_id: randomUUID(), ...asked, action_id, bot_id: call.bot.id, terminal: true }
    // This lookup stands outside the try, so a failure in it fails the request itself and doesn't
    // become a command_error event.
    const chat = asked.session_id ? chatOf(call.state, call.bot, asked.session_id) : undefined
    try {
      const isAgentMode = action_id === 'permission' && chat && chat.record.runtime_type !== 'model'
      // Asking for the permission modes needs no more than chat; picking one with mode_id also
      // needs workspace_exec.
      if (isAgentMode && params?.mode_id && !permissionsOn(call.bot, call.user).includes('workspace_exec')) {
        throw new Failure(403, 'slash.permission_denied')
      }
      // Skills count as allowed unless the flag is exactly false, so leaving it out allows them.
      const result = isAgentMode
        ? permissionResult(call.state, chat, params?.mode_id)
        : resultOf(action_id, params?.skill_activation_allowed !== false)
      return { type: 'command_result', ...about, result }
    } catch (refusal) {
      if (!(refusal instanceof Failure)) throw refusal
      const { code } = refusal
      return { type: 'command_error', ...about, code, message: code, request_id: call.requestId }
    }
  }),

  get('/bots/{bot_id}/starter-prompts', { needs: 'chat' }, ({ bot, query }) => {
    const locale = query.get('locale') ?? 'en'
    const items = starterPrompts(locale).slice(0, PROMPTS_SHOWN)
    // The hash depends on the bot and the locale, so a client that sends it back for the same pair
    // is told that nothing changed and gets no items.
    const hash = stableId(`${bot.id} starter prompts ${locale}`)
    return query.get('known_hash') === hash ? { unchanged: true } : { hash, items }
  }),
  post('/bots/{bot_id}/starter-prompts/refresh', { needs: 'chat' }, (call) => {
    const { locale = 'en', avoid = [] } = call.body()
    // Filtering comes before the cut: with six prompts and two to avoid, four are still returned.
    const others = starterPrompts(locale).filter(({ prompt }) => !avoid.includes(prompt))
    const hash = stableId(`${call.bot.id} starter prompts ${locale}`)
    return { hash, items: others.slice(0, PROMPTS_SHOWN) }
  }),
)
