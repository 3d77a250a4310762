import { join } from 'node:path'
import { createServer } from 'vite'
import { projectRoot } from './process.ts'

// Every component in every state, in the browser of one's choice.
const server = await createServer({
  configFile: join(projectRoot, 'vite.config.ts'),
  server: { open: '/gallery.html' },
})
await server.listen()
console.log(`Gallery: ${server.resolvedUrls?.local[0]}gallery.html`)
