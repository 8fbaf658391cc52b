/** The view that draws each kind of open tool call. A kind that has none here is drawn by the general view. */
import type { Component } from 'vue'
import type { ToolDetail } from '../../composables/tool-calls/tool-display'
import ToolCallDetailEdit from './tool-call-detail-edit.vue'
import ToolCallDetailGeneric from './tool-call-detail-generic.vue'
import ToolCallDetailWrite from './tool-call-detail-write.vue'

const ownViews: Partial<Record<ToolDetail, Component>> = {
  'tool-call-detail-edit': ToolCallDetailEdit,
  'tool-call-detail-write': ToolCallDetailWrite,
}

export const toolDetailView = (detail: ToolDetail | undefined): Component =>
  (detail && ownViews[detail]) ?? ToolCallDetailGeneric
