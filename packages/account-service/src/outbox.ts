/*
 * Writes each mail as a file of its own into a folder, from which another program sends it. The
 * text is chosen by language and purpose, and the link is put together from the service's public
 * address, the page's path and the token.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { writeFileAtomic } from '@loomdesk/engine-shared/storage'
import type { LinkPurpose } from './accountStore.ts'
import { type PageLanguage, pagePaths } from './pages.ts'
import type { ServiceLog } from './routing.ts'

interface Needs {
  folder: string
  publicUrl: string
  log: ServiceLog
  now: () => number
}

interface Mail {
  to: string
  purpose: LinkPurpose
  token: string
  language: PageLanguage
}

/**
 * The hour named in the reset texts is the lifetime that the account store gives such links, so
 * change them together.
 */
const texts: Record<PageLanguage, Record<LinkPurpose, { subject: string; text: string }>> = {
  en: {
    verify: {
      subject: 'Confirm your e-mail address',
      text: 'Open this link to confirm your address. Then sign in to LoomDesk.',
    },
    reset: {
      subject: 'Set a new password',
      text: 'Open this link within an hour to set a new password. If you did not ask for it, do nothing.',
    },
  },
  es: {
    verify: {
      subject: 'Confirma tu dirección de correo',
      text: 'Abre este enlace para confirmar tu dirección. Después inicia sesión en LoomDesk.',
    },
    reset: {
      subject: 'Elige una contraseña nueva',
      text: 'Abre este enlace en el plazo de una hora para elegir una contraseña nueva. Si no la has pedido, no hagas nada.',
    },
  },
}

/** A folder of mails, each a file that a mail program can send as it is. */
export class Outbox {
  readonly #needs: Needs

  constructor(needs: Needs) {
    this.#needs = needs
  }

  send({ to, purpose, token, language }: Mail): void {
    const { folder, publicUrl, log, now } = this.#needs
    const { subject, text } = texts[language][purpose]
    const date = new Date(now())
    // The empty entry after the headers ends them. The subject is encoded because the Spanish ones
    // hold letters outside ASCII.
    const mail = [
      `To: ${to}`,
      `Subject: =?utf-8?B?${Buffer.from(subject).toString('base64')}?=`,
      `Date: ${date.toUTCString()}`,
      'MIME-Version: 1.0',
      'Content-Type: text/plain; charset=utf-8',
      'Content-Transfer-Encoding: 8bit',
      '',
      text,
      '',
      `${publicUrl}${pagePaths[language][purpose]}?token=${token}`,
      '',
    ].join('\r\n')
    // Names sort by time, as in 2027-01-01T12-00-00-000Z followed by a random id, which keeps
    // mails of the same millisecond apart.
    const name = `${date.toISOString().replaceAll(/[:.]/g, '-')}-${randomUUID()}.eml`
    // Whoever reads the link can take over the account.
    writeFileAtomic(join(folder, name), mail, { mode: 0o600 })
    // Only the folder is logged, neither the address nor the token.
    log.info({ outbox: folder }, 'A mail waits in the outbox folder')
  }
}
