/** All that a page needs. */

export * from './native'
export { MarkerStore } from './picking/markers'
export { createWebStorage } from './storage'
export { Tellwick, type TellwickProps } from './tellwick'
export {
  createWebWidget,
  type WebWidget,
  type WebWidgetOptions,
  webContextProviders,
  webDiagnosticsOptions,
} from './web-widget'
