/*
 * Tests how approval policies are read, merged and edited, how hooks files are counted, and how
 * the approval form saves. The pure functions get stored values directly. The form is mounted with
 * a table of answers by method and path, which a test may change midway to play a colleague's
 * change or a refusal, and `puts` collects the bodies that were sent. Several tests share one
 * concern: a save must carry the user's own edit and leave the rest as the server has it.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, it, onTestFinished } from 'vitest'
import { type Answers, mountWithAnswers } from '@/lib/answering-server.fixtures'
import BotToolApproval from './bot-tool-approval.vue'
import { defaultHooksConfig, formatJson, summarizeHooks } from './hooks-config'
import {
  defaultToolApprovalConfig,
  normalizeToolApprovalConfig,
  parseToolApprovalRules,
  withMode,
  withPolicyEdits,
  withRules,
} from './tool-approval-config'
import ToolApprovalRules from './tool-approval-rules.vue'

// A valid stored mode comes first, then the effective one, then `require_approval`, then the
// default. 'Ask' with a capital is no mode, so the third row is decided by the false flag and the
// last by the native default for writing, 'ask'.
it.each([
  [{ mode: 'allow' }, 'ask', 'allow'],
  [{ require_approval: true }, 'deny', 'deny'],
  [{ mode: 'Ask', require_approval: false }, undefined, 'allow'],
  [{ mode: 'Ask' }, undefined, 'ask'],
])('reads the stored policy %j with the effective mode %s as %s', (write, effective, mode) => {
  expect(normalizeToolApprovalConfig({ write }, { write: effective }).write).toMatchObject({
    mode,
    require_approval: mode === 'ask',
  })
})

it('takes the defaults of the kind for what is missing, but keeps an emptied list empty', () => {
  expect(normalizeToolApprovalConfig(null)).toMatchObject({
    enabled: false,
    write: { bypass_globs: ['/data/**', '/tmp/**'] },
  })
  // 'no' is not a boolean, so the remote default, true, holds.
  expect(normalizeToolApprovalConfig({ enabled: 'no' }, {}, 'remote')).toMatchObject({
    enabled: true,
    write: { mode: 'allow' },
  })
  // An emptied list is the user's choice; filling it with the defaults would bring back rules that
  // were removed.
  expect(normalizeToolApprovalConfig({ write: { bypass_globs: [] } }).write.bypass_globs).toEqual([])
})

it('merges an older edit policy into write, the stricter mode winning', () => {
  const write = { mode: 'allow', bypass_globs: ['/data/**', 7] }
  const edit = { mode: 'deny', bypass_globs: ['/data/**', '/tmp/**'], force_review_globs: ['/etc/**'] }
  expect(normalizeToolApprovalConfig({ write, edit }).write).toEqual({ ...edit, require_approval: false })
})

// The first line is a stored rule and keeps its comma. The comma after 'pwd' and the blank line
// leave empty pieces, which are dropped.
it('splits rules at commas, except a line that is a stored rule', () => {
  expect(parseToolApprovalRules('/{a,b}/**\nls, pwd,\n\n git status ', ['/{a,b}/**'])).toEqual([
    '/{a,b}/**',
    'ls',
    'pwd',
    'git status',
  ])
})

// Actions are counted for disabled hooks too, hence two actions with one enabled hook. A null
// among the hooks counts as a hook without actions. The text 'null' is valid JSON and has no
// hooks, whereas '{' cannot be parsed.
it.each([
  [formatJson(defaultHooksConfig), { isActive: true, total: 2, enabled: 1, actions: 2 }],
  ['{"enabled": false, "hooks": [null]}', { isValid: true, isActive: false, total: 1, actions: 0 }],
  ['null', { isValid: true, total: 0 }],
  ['{', { isValid: false, isActive: false, total: 0 }],
])('counts hooks file %#', (text, summary) => {
  expect(summarizeHooks(text)).toMatchObject(summary)
})

it('changes no policy back that a colleague has tightened meanwhile', async () => {
  const policy = defaultToolApprovalConfig()
  const list = 'GET /bots/b/workspace-targets'
  const listed = (tool_approval_config: object) => ({
    targets: [{ target_id: 'native', kind: 'native', tool_approval_config }],
  })
  const answers = { [list]: listed(policy), 'PUT /bots/b/workspace-targets/native/tool-approval': {} }
  const { wrapper, puts } = await mountWithAnswers(BotToolApproval, { botId: 'b' }, answers)
  const tightened = withMode(policy, 'exec', 'deny')
  // The form was mounted with the older policy and the server now has a stricter one. The switch
  // must send the server's 'deny' for exec, with nothing but `enabled` changed.
  answers[list] = listed(tightened)
  await wrapper.get('[role=switch]').trigger('click')
  await flushPromises()
  expect(puts).toMatchObject([{ exec: 'deny', tool_approval_config: { ...tightened, enabled: true } }])
})

it('saves no half-typed rule when one looks at another window', async () => {
  const props = { id: 'rules', label: '', placeholder: '', rules: ['/data/**'] }
  // Attached to the page, since an element outside it cannot hold the focus.
  const list = mount(ToolApprovalRules, { props, attachTo: document.body })
  onTestFinished(() => list.unmount())
  const field = list.get('textarea')
  field.element.focus()
  await field.setValue('/data/**\n/')
  // The field loses the focus, but is still the one that has it in the page.
  await field.trigger('blur')
  expect(field.element.value).toBe('/data/**\n/')
  expect(list.emitted('commit')).toBeUndefined()
  await field.setValue('/data/**\n/tmp/**')
  // A real blur, unlike the event above: the field is no longer the active element, so the rules
  // are committed, once and as a single list.
  field.element.blur()
  expect(list.emitted('commit')).toEqual([[['/data/**', '/tmp/**']]])
})

it('shows the policy that the server has when only the answer to its change was lost', async () => {
  const path = '/bots/b/workspace-targets'
  const target = { target_id: 'native', kind: 'native', tool_approval_config: { enabled: true } }
  const { wrapper } = await mountWithAnswers(
    BotToolApproval,
    { botId: 'b' },
    {
      [`GET ${path}`]: { targets: [target] },
      // The change is stored before the error is thrown, as when a connection breaks on the way
      // back. Going back to the former state would show the switch on, while the server has it
      // off.
      [`PUT ${path}/native/tool-approval`]() {
        target.tool_approval_config = { enabled: false }
        throw new TypeError('Failed to fetch')
      },
    },
  )
  await wrapper.get('[role=switch]').trigger('click')
  await flushPromises()
  expect(wrapper.get('[role=switch]').attributes('aria-checked')).toBe('false')
})

// The colleague denied exec and added a forced review for writing; the user changed the write
// bypass list and emptied the exec list. Both sets of changes must survive, even within the same
// tool.
it('keeps the lists and modes that a colleague has changed meanwhile', () => {
  const former = withRules(defaultToolApprovalConfig(), 'exec', 'force', ['rm *'])
  const stored = withRules(withMode(former, 'exec', 'deny'), 'write', 'force', ['/etc/**'])
  const edited = withRules(withRules(former, 'write', 'bypass', ['/tmp/**']), 'exec', 'force', [])
  expect(withPolicyEdits(stored, { former, edited })).toEqual({
    ...stored,
    write: { ...stored.write, bypass_globs: ['/tmp/**'] },
    exec: { ...stored.exec, force_review_commands: [] },
  })
  // The colleague went from 'allow' to 'ask', which sets `require_approval`, and the user to
  // 'deny', which leaves it false as before. Only the mode counts as edited, so the flag has to be
  // derived again to match 'deny'.
  const asking = withMode(former, 'exec', 'ask')
  const denied = withMode(former, 'exec', 'deny')
  expect(withPolicyEdits(asking, { former, edited: denied })).toEqual(denied)
})

it('shows no mode that was refused, but keeps a typed rule and sends it with the next change', async () => {
  const path = '/bots/b/workspace-targets'
  // Enabled with exec on 'ask', so the policy differs from the native defaults in both.
  const tool_approval_config = withMode({ ...defaultToolApprovalConfig(), enabled: true }, 'exec', 'ask')
  const save = `PUT ${path}/native/tool-approval`
  const answers: Answers = {
    [`GET ${path}`]: { targets: [{ target_id: 'native', kind: 'native', tool_approval_config }] },
    [save]: 503,
  }
  const { wrapper, puts } = await mountWithAnswers(BotToolApproval, { botId: 'b' }, answers)
  const mode = (tool: string, name: string) =>
    wrapper
      .get(`[role=radiogroup][aria-label="${tool}"]`)
      .findAll('[role=radio]')
      .find((item) => item.text() === name)!
  // The last text field holds the exec commands that force a review, as the request at the end
  // shows.
  const rules = wrapper.findAll('textarea').at(-1)!
  await rules.setValue('rm *')
  await rules.trigger('blur')
  await flushPromises()
  // This save is refused like the one for the rule. The mode returns to 'Allow', but the typed
  // text must not be lost.
  await mode('File read', 'Deny').trigger('click')
  await flushPromises()
  expect(mode('File read', 'Allow').attributes('aria-checked')).toBe('true')
  expect(rules.element.value).toBe('rm *')

  // From here on saving works. The next change carries the rule that was refused before, but not
  // the refused 'Deny' for reading.
  answers[save] = {}
  await mode('File write', 'Deny').trigger('click')
  await flushPromises()
  expect(puts.at(-1)).toMatchObject({
    read: 'allow',
    write: 'deny',
    tool_approval_config: { exec: { force_review_commands: ['rm *'] } },
  })
})
