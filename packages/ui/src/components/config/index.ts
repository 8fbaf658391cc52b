export { default as ConfigProvider } from './ConfigProvider.vue'
