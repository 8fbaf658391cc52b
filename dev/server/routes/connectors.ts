import { dataPlane, get } from '../core/route'
import { CATALOG_APPS, CONNECTOR_CATALOG, connectorBindings } from '../world/connectors'

export default dataPlane(
  get('/connectors/catalog', () => CONNECTOR_CATALOG),

  get('/bots/{bot_id}/connectors', ({ state, bot }) => ({
    items: connectorBindings(state).get(bot.id) ?? [],
  })),

  get('/zindra/apps', ({ query }) => {
    const limit = Number(query.get('limit')) || 20
    const start = ((Number(query.get('page')) || 1) - 1) * limit
    const needsConnectors = query.get('component') === 'connectors'
    const found = CATALOG_APPS.filter(({ connectors }) => !needsConnectors || connectors?.length)
    return { data: found.slice(start, start + limit), total: found.length, limit }
  }),
)
