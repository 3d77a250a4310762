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

/** A clipboard for a window that nobody sees, so that the person's own one stays as it is. */
export function createMemoryClipboard(): SystemClipboard {
  let text = ''
  return {
    read: async () => text,
    async write(written) {
      text = written
    },
  }
}
