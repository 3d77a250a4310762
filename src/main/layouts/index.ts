export { LOOM_BASE_LAYOUT } from './baseLayout.ts'
export { composeLayoutHtml, escapeHtml, isSameTitle, pickAssets } from './composeLayoutHtml.ts'
