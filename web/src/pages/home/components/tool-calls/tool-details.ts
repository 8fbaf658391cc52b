/**
 * The view that draws each kind of open tool call. A call of no kind is drawn by the general view. `tool-entries.ts`
 * gives the tools their kinds.
 */
import type { Component } from 'vue'
import type { ToolDetail } from '../../composables/tool-calls/tool-display'
import ApplyPatchView from './details/tool-call-detail-apply-patch.vue'
import BrowserView from './details/tool-call-detail-browser.vue'
import ComputerView from './details/tool-call-detail-computer.vue'
import ContactsView from './details/tool-call-detail-contacts.vue'
import EditView from './details/tool-call-detail-edit.vue'
import ExecView from './details/tool-call-detail-exec.vue'
import GenericView from './details/tool-call-detail-generic.vue'
import ImageView from './details/tool-call-detail-image.vue'
import MemoryView from './details/tool-call-detail-memory.vue'
import OutputView from './details/tool-call-detail-output.vue'
import RemoteSessionView from './details/tool-call-detail-remote-session.vue'
import ScheduleView from './details/tool-call-detail-schedule.vue'
import SendView from './details/tool-call-detail-send.vue'
import SpawnView from './details/tool-call-detail-spawn.vue'
import WebFetchView from './details/tool-call-detail-web-fetch.vue'
import WebSearchView from './details/tool-call-detail-web-search.vue'
import WriteView from './details/tool-call-detail-write.vue'

/**
 * Typed as a full record, so the compiler asks for a view as soon as `ToolDetail` gains a kind,
 * and refuses a key that is not one. `GenericView` is left out on purpose of the lookup: it has no
 * kind and is reached only through the fallback below.
 */
const views: Record<ToolDetail, Component> = {
  'tool-call-detail-apply-patch': ApplyPatchView,
  'tool-call-detail-browser': BrowserView,
  'tool-call-detail-computer': ComputerView,
  'tool-call-detail-contacts': ContactsView,
  'tool-call-detail-edit': EditView,
  'tool-call-detail-exec': ExecView,
  'tool-call-detail-image': ImageView,
  'tool-call-detail-memory': MemoryView,
  'tool-call-detail-output': OutputView,
  'tool-call-detail-remote-session': RemoteSessionView,
  'tool-call-detail-schedule': ScheduleView,
  'tool-call-detail-send': SendView,
  'tool-call-detail-spawn': SpawnView,
  'tool-call-detail-web-fetch': WebFetchView,
  'tool-call-detail-web-search': WebSearchView,
  'tool-call-detail-write': WriteView,
}

/**
 * `'tool-call-detail-exec'` gives `ExecView`, and `undefined` gives `GenericView`. The fallback
 * depends on the kind being absent, not on a failed lookup: a string forced past the type would
 * give `undefined` and nothing to render. The views are imported directly, so the result is a
 * component that can be rendered at once, without a loading state.
 */
export const toolDetailView = (detail: ToolDetail | undefined): Component =>
  detail ? views[detail] : GenericView
