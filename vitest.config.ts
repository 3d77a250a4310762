import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    projects: [
      { test: { name: 'unit', include: ['{packages,src,tools}/**/*.test.{ts,tsx}'] } },
      { test: { name: 'app', include: ['test/app/**/*.test.ts'], testTimeout: 30_000, hookTimeout: 60_000 } },
    ],
  },
})
