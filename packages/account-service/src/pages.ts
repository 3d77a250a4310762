/*
 * Renders the small HTML pages of the account service in English or Spanish. showPage takes a
 * language and a notice, looks up the title and text for that pair in texts, and puts them into
 * one fixed template, with a password form for the two notices that ask for one. The languages,
 * the notices and the keys of texts have to stay in step, since the lookup goes by those names.
 */
import { AUTH_PASSWORD_MAX_LENGTH, AUTH_PASSWORD_MIN_LENGTH } from '@loomdesk/ipc/constants/auth'
import type { LinkPurpose } from './accountStore.ts'

export type PageLanguage = 'en' | 'es'

/** The pages that the links in the mails open. */
export const pagePaths = {
  en: { verify: '/account-verified', reset: '/reset-password' },
  es: { verify: '/es/cuenta-verificada', reset: '/es/reset-password' },
} as const satisfies Record<PageLanguage, Record<LinkPurpose, string>>

/**
 * Looks only at the start of the header, not at the weights: "es-MX,en;q=0.8" gives 'es', while
 * "en,es;q=0.9" and a missing header give 'en'. The word boundary keeps a longer code such as
 * "est" from counting as Spanish.
 */
export function readLanguage(request: Request): PageLanguage {
  return /^es\b/i.test(request.headers.get('accept-language') ?? '') ? 'es' : 'en'
}

const texts = {
  en: {
    verified: ['Your address is confirmed', 'You can sign in to LoomDesk now.'],
    invalidLink: ['This link is no longer valid', 'Ask for a new mail in LoomDesk.'],
    choosePassword: ['Set a new password', ''],
    passwordSet: ['Your new password is set', 'Sign in to LoomDesk with it.'],
    weakPassword: [
      'Set a new password',
      `The password needs ${AUTH_PASSWORD_MIN_LENGTH} to ${AUTH_PASSWORD_MAX_LENGTH} characters.`,
    ],
    password: 'New password',
    save: 'Save',
  },
  es: {
    verified: ['Tu dirección está confirmada', 'Ya puedes iniciar sesión en LoomDesk.'],
    invalidLink: ['Este enlace ya no es válido', 'Pide un correo nuevo en LoomDesk.'],
    choosePassword: ['Elige una contraseña nueva', ''],
    passwordSet: ['Tu contraseña nueva está guardada', 'Inicia sesión con ella en LoomDesk.'],
    weakPassword: [
      'Elige una contraseña nueva',
      `La contraseña necesita de ${AUTH_PASSWORD_MIN_LENGTH} a ${AUTH_PASSWORD_MAX_LENGTH} caracteres.`,
    ],
    password: 'Contraseña nueva',
    save: 'Guardar',
  },
}

export type Notice = 'verified' | 'invalidLink' | 'choosePassword' | 'passwordSet' | 'weakPassword'

const styles = `
  :root { color-scheme: light dark; font: 16px/1.5 system-ui, sans-serif; }
  main { max-width: 24rem; margin: 20vh auto 0; padding: 0 1.5rem; }
  h1 { font-size: 1.25rem; }
  input, button { box-sizing: border-box; width: 100%; margin-top: .5rem; padding: .5rem; font: inherit; }`

/** A form without an address goes to the page's own, which holds the secret of the link. */
export function showPage(language: PageLanguage, notice: Notice, status = 200): Response {
  // Title and text go into the HTML unescaped, so they must remain constants from texts and never
  // carry input from a request.
  const { [notice]: [title, text] = [], password, save } = texts[language]
  const form = `<form method="post">
    <label>${password}<input name="password" type="password" autocomplete="new-password" required autofocus></label>
    <button>${save}</button>
  </form>`
  const hasForm = notice === 'choosePassword' || notice === 'weakPassword'
  const html = `<!doctype html>
<html lang="${language}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>${styles}</style>
<main>
  <h1>${title}</h1>
  <p role="status">${text}</p>
  ${hasForm ? form : ''}
</main>
</html>
`
  // The policy must fit the template: the inline style element needs 'unsafe-inline', and the form
  // can post because form-action allows the page's own origin. A script or an image added to the
  // page would be blocked by default-src. Without no-referrer, the address with its secret could
  // be passed on as the referrer.
  return new Response(html, {
    status,
    headers: {
      'content-type': 'text/html; charset=utf-8',
      'content-security-policy':
        "default-src 'none'; style-src 'unsafe-inline'; form-action 'self'; frame-ancestors 'none'; base-uri 'none'",
      'referrer-policy': 'no-referrer',
      'cache-control': 'no-store',
    },
  })
}
