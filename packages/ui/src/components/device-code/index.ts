export { default as DeviceCodePanel } from './DeviceCodePanel.vue'
