export { LOOM_BASE_LAYOUT } from './baseLayout.ts'
export { composeLayoutHtml, escapeHtml, pickAssets } from './composeLayoutHtml.ts'
