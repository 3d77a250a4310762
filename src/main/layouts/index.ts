export { LOOM_BASE_LAYOUT } from './baseLayout.ts'
export { composeLayoutHtml, pickAssets } from './composeLayoutHtml.ts'
