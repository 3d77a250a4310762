export { LOOM_BASE_LAYOUT } from './baseLayout.ts'
export { composeLayoutHtml } from './composeLayoutHtml.ts'
