import { Failure } from '../core/failure'
import { dataPlane, get } from '../core/route'

export default dataPlane(
  get('/bots/{bot_id}/container', ({ bot }) => {
    if (bot.status === 'failed') throw new Failure(404, 'http.not_found')
    return {
      workspace_backend: 'container',
      status: bot.active ? 'running' : 'stopped',
      task_running: bot.active,
    }
  }),
)
