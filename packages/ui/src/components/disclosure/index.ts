export {
  Accordion,
  AccordionItem,
  Avatar,
  Collapsible,
  CollapsibleContent,
  CollapsibleTrigger,
} from './parts'
export { default as AccordionContent } from './AccordionContent.vue'
export { default as AccordionTrigger } from './AccordionTrigger.vue'
export { default as AutoHeight } from './AutoHeight.vue'
export { default as AvatarFallback } from './AvatarFallback.vue'
export { default as AvatarImage } from './AvatarImage.vue'
export { default as Checkbox } from './Checkbox.vue'
