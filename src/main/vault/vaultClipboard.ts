import { createHash } from 'node:crypto'
import type { SystemClipboard } from '@loomdesk/desktop-shell'

const VAULT_CLIPBOARD_CLEAR_SECONDS = 30

interface Settings {
  clearAfterMs?: number
  setTimer?(run: () => void, ms: number): unknown
  clearTimer?(timer: unknown): void
}

interface CopiedSecret {
  fingerprint: string
  timer?: unknown
}

/**
 * Copies secrets for the person, and takes the last one back after a while unless something else has been copied since.
 * `flush` does that at once.
 */
export function createVaultClipboard(
  clipboard: SystemClipboard,
  {
    clearAfterMs = VAULT_CLIPBOARD_CLEAR_SECONDS * 1000,
    setTimer = (run, ms) => setTimeout(run, ms).unref(),
    clearTimer = (timer) => clearTimeout(timer as NodeJS.Timeout | undefined),
  }: Settings = {},
) {
  let copied: CopiedSecret | undefined
  // Reading and writing take their time, and nothing may come between a look at the clipboard and its clearing.
  let last: Promise<unknown> = Promise.resolve()
  const inTurn = <T>(work: () => Promise<T>): Promise<T> => {
    const turn = last.then(work)
    last = turn.catch(() => {})
    return turn
  }

  async function takeBack(secret: CopiedSecret | undefined): Promise<void> {
    if (!secret || secret !== copied) return
    clearTimer(secret.timer)
    copied = undefined
    // Clipboard managers bring back what was there before an empty clipboard, so it gets a blank.
    if (digest(await clipboard.read()) === secret.fingerprint) await clipboard.write(' ')
  }

  return {
    copy: (value: string) =>
      inTurn(async () => {
        await clipboard.write(value)
        clearTimer(copied?.timer)
        const secret: CopiedSecret = { fingerprint: digest(value) }
        // Nobody waits for it, and a clipboard that has gone holds nothing any more.
        secret.timer = setTimer(() => void inTurn(() => takeBack(secret)).catch(() => {}), clearAfterMs)
        copied = secret
        return { clearsInSeconds: Math.max(1, Math.round(clearAfterMs / 1000)) }
      }),
    flush: () => inTurn(() => takeBack(copied)),
  }
}

function digest(text: string): string {
  return createHash('sha256').update(text).digest('hex')
}
