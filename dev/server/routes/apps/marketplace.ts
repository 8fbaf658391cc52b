/*
 * Lets a client browse the app catalog: registries, categories with their counts, a filtered and
 * paged list, single releases and icons. It reads fixed catalog data and changes nothing.
 */
import { limitOf } from '../../core/paging'
import { dataPlane, get } from '../../core/route'
import { iconReply } from '../../world/apps/icons'
import {
  CATEGORIES,
  CURRENT_RELEASES,
  REGISTRIES,
  type Release,
  releaseOf,
} from '../../world/apps/marketplace'

/**
 * The filters add up: an app has to pass category, component and search text. The text covers
 * translated names too, so an app is found by its name in another language.
 */
function matches(app: Release, query: URLSearchParams): boolean {
  const category = query.get('category')
  if (category && app.category !== category) return false
  if (query.get('component') === 'connectors' && app.connectors.length === 0) return false
  const translated = Object.values(app.translations ?? {}).map(({ name }) => name)
  const text = [app.name, app.description, app.tags, translated].join(' ').toLowerCase()
  return text.includes(query.get('q')?.toLowerCase() ?? '')
}

export default dataPlane(
  get('/zindra/registries', () => ({ data: REGISTRIES })),

  get('/zindra/categories', () => ({
    data: CATEGORIES.map((category) => ({
      ...category,
      app_count: CURRENT_RELEASES.filter((app) => app.category === category.id).length,
    })),
  })),

  get('/zindra/apps', ({ query }) => {
    const limit = limitOf(query, 20)
    // Pages count from 1: with a limit of 20, page 3 starts at 40. A missing page, 0 or text that
    // is no number means page 1.
    const start = ((Number(query.get('page')) || 1) - 1) * limit
    const found = CURRENT_RELEASES.filter((app) => matches(app, query))
    // `total` is taken before the cut, so a client can work out how many pages there are.
    return { data: found.slice(start, start + limit), total: found.length, limit }
  }),

  get('/zindra/registries/{registry_id}/apps/{app_id}', ({ params }) =>
    releaseOf(params.registry_id, params.app_id),
  ),
  get('/zindra/registries/{registry_id}/apps/{app_id}/releases/{revision}', ({ params }) =>
    releaseOf(params.registry_id, params.app_id, params.revision),
  ),
  get('/zindra/artifacts/icon/{digest}', ({ params }) => iconReply(params.digest)),
)
