/*
 * Serves the pages behind the mailed links, in English and Spanish: one confirms an address, the
 * other shows a form for a new password and takes it. The token in the page's address stands in
 * for a sign-in, so each handler looks it up for its own purpose.
 */
import { requireGoodPassword, type RouteNeeds } from './accountRoutes.ts'
import type { LinkPurpose } from './accountStore.ts'
import { type PageLanguage, pagePaths, showPage } from './pages.ts'
import { HttpRefusal, type Routes } from './routing.ts'

/** The pages that people open from their mails. */
export function pageRoutes({ accounts, passwords }: Pick<RouteNeeds, 'accounts' | 'passwords'>): Routes {
  const findAccount = (request: Request, purpose: LinkPurpose) =>
    accounts.findLink(new URL(request.url).searchParams.get('token') ?? '', purpose)

  /** The link stays valid: mail programs open it before the person does. */
  function confirmEmail(request: Request, language: PageLanguage): Response {
    const accountId = findAccount(request, 'verify')
    if (!accountId) return showPage(language, 'invalidLink', 400)
    accounts.confirmEmail(accountId)
    return showPage(language, 'verified')
  }

  // Only looks the link up, so opening the form does not use it up.
  function askForPassword(request: Request, language: PageLanguage): Response {
    return findAccount(request, 'reset') ? showPage(language, 'choosePassword') : showPage(language, 'invalidLink', 400)
  }

  async function replacePassword(request: Request, language: PageLanguage): Promise<Response> {
    const password = new URLSearchParams(await request.text()).get('password') ?? ''
    try {
      requireGoodPassword(password)
    } catch (error) {
      // A refused password becomes a page that the person can read. Other errors pass on.
      if (!(error instanceof HttpRefusal)) throw error
      return showPage(language, 'weakPassword', error.status)
    }
    const hash = await passwords.hash(password)
    // Looked up after the slow hashing, with no await before the link is deleted. Two forms sent
    // at once therefore cannot both use it.
    const accountId = findAccount(request, 'reset')
    if (!accountId) return showPage(language, 'invalidLink', 400)
    accounts.replacePassword(accountId, hash)
    // The link came by mail.
    accounts.confirmEmail(accountId)
    return showPage(language, 'passwordSet')
  }

  // The paths differ by language, so the two tables merge without overwriting each other.
  const inLanguage = (language: PageLanguage): Routes => ({
    [`GET ${pagePaths[language].verify}`]: (request: Request) => confirmEmail(request, language),
    [`GET ${pagePaths[language].reset}`]: (request: Request) => askForPassword(request, language),
    [`POST ${pagePaths[language].reset}`]: (request: Request) => replacePassword(request, language),
  })
  return { ...inLanguage('en'), ...inLanguage('es') }
}
