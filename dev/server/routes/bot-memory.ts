import { dataPlane, get } from '../core/route'

export default dataPlane(
  get('/bots/{bot_id}/memory/status', () => ({
    indexed_count: 1284,
    edge_count: 342,
    markdown_file_count: 27,
  })),
)
