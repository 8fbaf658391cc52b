import type { WorkspaceDependency } from '@tavro/sdk'
import { prerequisiteOrder } from '@/utils/workspace-dependency'

/** The tools that an app's own tools pull in, in the order of their installation, with the tools that need each. */
export function installPrerequisites(roots: string[], catalog: WorkspaceDependency[]) {
  const requires = new Map(catalog.map((tool) => [tool.id, tool.requires]))
  const order = prerequisiteOrder(roots, (id) => requires.get(id))
  return order.map((id) => ({
    id,
    requiredBy: [...roots, ...order].filter((other) => requires.get(other)?.includes(id)),
  }))
}
