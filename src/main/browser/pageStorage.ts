import type { EmbeddedView, EmbeddedViews } from '@loomdesk/desktop-shell'
import { PasswordWatch } from './passwordWatch.ts'

/** Where pages keep what they store. All that share it are signed in alike, and know the same passwords. */
export interface PageStorage {
  partition: string
  passwords: PasswordWatch
  open(): Promise<EmbeddedView>
}

export function createPageStorage(
  views: Pick<EmbeddedViews, 'open' | 'watchRequests'>,
  partition: string,
): PageStorage {
  const passwords = new PasswordWatch((mayLeave) => views.watchRequests(partition, mayLeave))
  return {
    partition,
    passwords,
    async open() {
      const view = await views.open(partition)
      // It may be the first page of another browser process.
      await passwords.resume()
      return view
    },
  }
}
