import { MenuId, MenuRegistry } from 'monaco-editor/platform/actions/common/actions.js'
import { ContextKeyExpr } from 'monaco-editor/platform/contextkey/common/contextkey.js'

/** Has the widget's menu offer "Paste" only where the page may read the clipboard. Elsewhere it would do nothing. */
export async function offerPasteWhereAllowed() {
  const entry = MenuRegistry.getMenuItems(MenuId.EditorContext).find(
    ({ command }) => command?.id === 'editor.action.clipboardPasteAction',
  )
  if (!entry) return
  const whenAllowed = entry.when
  entry.when = ContextKeyExpr.false()
  // A browser that doesn't know this permission doesn't give it either.
  const permission = await navigator.permissions
    .query({ name: 'clipboard-read' as PermissionName })
    .catch(() => undefined)
  if (!permission) return
  const update = () => (entry.when = permission.state === 'granted' ? whenAllowed : ContextKeyExpr.false())
  permission.addEventListener('change', update)
  update()
}
