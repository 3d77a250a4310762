import tailwind from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'
import { pdfFiles } from './tools/pdfFiles.ts'

/** The interface. The gallery is a page of the development server only. */
export default defineConfig({
  root: 'src/renderer',
  plugins: [react(), tailwind(), pdfFiles()],
  build: {
    outDir: '../../dist/page',
    emptyOutDir: true,
    target: 'chrome120',
    // The page comes from the same machine, which keeps its scripts compiled.
    chunkSizeWarningLimit: Infinity,
    rolldownOptions: {
      onLog(level, log, handle) {
        // The drawing board's library brings a directive for a compiler that is not in use.
        if (log.code !== 'MODULE_LEVEL_DIRECTIVE') handle(level, log)
      },
    },
  },
  server: { host: '127.0.0.1' },
})
