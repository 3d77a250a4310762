import { readdirSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import type { Plugin } from 'vite'

/**
 * Adds what pdfjs-dist loads by its name while it draws a file: character maps, fonts and decoders. The page finds them under
 * "/assets/pdf-<version>/".
 */
export function pdfFiles(): Plugin {
  const description = createRequire(import.meta.url).resolve('pdfjs-dist/package.json')
  const root = dirname(description)
  const { version } = JSON.parse(readFileSync(description, 'utf8')) as { version: string }
  const base = `assets/pdf-${version}/`
  return {
    name: 'pdf-files',
    generateBundle() {
      for (const folder of ['cmaps', 'standard_fonts', 'wasm']) {
        for (const name of readdirSync(join(root, folder))) {
          // The page may not compile any.
          if (name.endsWith('.wasm')) continue
          const source = readFileSync(join(root, folder, name))
          this.emitFile({ type: 'asset', fileName: `${base}${folder}/${name}`, source })
        }
      }
    },
    configureServer({ middlewares }) {
      middlewares.use(`/${base}`, (request, response, next) => {
        const [folder = '', name = ''] = (request.url ?? '').split('/').filter(Boolean)
        try {
          if (name.endsWith('.js')) response.setHeader('content-type', 'text/javascript')
          response.end(readFileSync(join(root, folder, name)))
        } catch {
          next()
        }
      })
    },
  }
}
