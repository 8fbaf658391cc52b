export { useScrollFade } from './scroll-fade'
