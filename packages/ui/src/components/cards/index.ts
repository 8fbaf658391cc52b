export { default as ActionCard } from './ActionCard.vue'
export { default as Alert } from './Alert.vue'
export { default as CalloutBanner } from './CalloutBanner.vue'
export { default as Card } from './Card.vue'
export {
  AlertDescription,
  AlertTitle,
  CardContent,
  CardDescription,
  CardFooter,
  CardHeader,
  CardTitle,
} from './parts'
