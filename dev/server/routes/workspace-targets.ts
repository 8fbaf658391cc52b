import { dataPlane, get } from '../core/route'

export default dataPlane(
  get('/bots/{bot_id}/workspace-targets', { needs: 'workspace_read' }, () => ({
    targets: [
      { target_id: 'native', kind: 'native', name: '', status: 'online', online: true, primary: true },
    ],
  })),
)
