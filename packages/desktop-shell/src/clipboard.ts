import type { SystemClipboard } from './shell.ts'

/** What every program of the desktop pastes from. */
export const desktopClipboard: SystemClipboard = {
  async read() {
    const { default: clipboard } = await import('clipboardy')
    return clipboard.read()
  },
  async write(text) {
    const { default: clipboard } = await import('clipboardy')
    await clipboard.write(text)
  },
}

/** For a window that nobody sees: the person's own clipboard stays as it is. */
export function createMemoryClipboard(): SystemClipboard {
  let text = ''
  return {
    read: async () => text,
    async write(written) {
      text = written
    },
  }
}
