export { Empty, EmptyContent, EmptyDescription, EmptyHeader, emptyMediaVariants, EmptyTitle } from './empty'
export { default as EmptyMedia } from './EmptyMedia.vue'
export {
  PaginationContent,
  PaginationFirst,
  PaginationLast,
  PaginationNext,
  PaginationPrevious,
} from './pagination-parts'
export { default as Pagination } from './Pagination.vue'
export { default as PaginationEllipsis } from './PaginationEllipsis.vue'
export { default as PaginationItem } from './PaginationItem.vue'
export { default as PanePlaceholder } from './PanePlaceholder.vue'
export { default as Progress } from './Progress.vue'
