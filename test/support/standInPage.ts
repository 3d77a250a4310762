import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { deserialize, serialize } from 'node:v8'

/** Makes a program of `standInBrowser.mjs`, and answers its path. */
export function createStandInBrowser(folder: string): string {
  const program = join(folder, 'browser.sh')
  const script = join(import.meta.dirname, 'standInBrowser.mjs')
  writeFileSync(program, `#!/bin/sh\nexec "${process.execPath}" "${script}" "$@"\n`, { mode: 0o700 })
  return program
}

/** The application's page in that browser, with what tests use of a real one. */
export class StandInPage {
  readonly #address: string

  constructor(port: string) {
    this.#address = `http://127.0.0.1:${port}/`
  }

  url(): string {
    return 'http://loomdesk.localhost/'
  }

  evaluate(work: (argument: unknown) => unknown, argument?: unknown): Promise<unknown> {
    return this.#run(work.toString(), argument)
  }

  async close(): Promise<void> {
    // The page is gone before it can answer.
    await this.#run('close').catch(() => {})
  }

  async screenshot(): Promise<never> {
    throw new Error('There is nothing to see.')
  }

  async #run(source: string, argument?: unknown): Promise<unknown> {
    const answer = await fetch(this.#address, { method: 'POST', body: serialize({ source, argument }) })
    const { value, error } = deserialize(await answer.bytes()) as { value?: unknown; error?: string }
    if (error !== undefined) throw new Error(error)
    return value
  }
}
