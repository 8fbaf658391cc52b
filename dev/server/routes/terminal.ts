/*
 * Opens a shell in the bot's workspace root for a terminal socket, handing on the window size as
 * the query gives it, unparsed.
 */
import { dataPlane, socket } from '../core/route'
import { attachShell } from '../remote/shell'
import { WORKSPACE_ROOT, workspacePath } from '../world/workspace'

export default dataPlane(
  socket('/bots/{bot_id}/container/terminal/ws', { needs: 'workspace_exec' }, ({ state, bot, query }, line) =>
    attachShell(line, {
      folder: workspacePath(state, bot, WORKSPACE_ROOT),
      name: bot.name,
      cols: query.get('cols'),
      rows: query.get('rows'),
    }),
  ),
)
