import { requireBrowser } from './browser.ts'
import { buildWhenStale } from './build.ts'

requireBrowser()
buildWhenStale()
await import(new URL('../dist/main/main.js', import.meta.url).href)
