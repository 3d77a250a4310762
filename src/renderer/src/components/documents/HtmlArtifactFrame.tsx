import { useMemo, useState } from 'react'
import { ARTIFACT_HTML_CSP } from '../../../../shared/documents/artifactHtml.ts'
import { beginAt, findPageChange, type PagePlace } from './pageChange.ts'

const top: PagePlace = []

/**
 * Shows an HTML document in which no script runs and nothing is loaded from outside. Its links open outside of the window.
 * Another version begins where it has changed: nobody can know how far an isolated page was scrolled.
 */
export function HtmlArtifactFrame({ html, title }: { html: string; title: string }) {
  const [shown, setShown] = useState({ html, place: top })
  if (shown.html !== html) setShown({ html, place: findPageChange(shown.html, html) ?? shown.place })
  const isolated = useMemo(() => isolateArtifactHtml(shown.html, shown.place), [shown])
  return <iframe title={title} sandbox="allow-popups" srcDoc={isolated} className="size-full border-0 bg-[white]" />
}

export function isolateArtifactHtml(html: string, place = top): string {
  const page = new DOMParser().parseFromString(html, 'text/html')
  for (const base of page.querySelectorAll('base')) base.remove()
  for (const link of page.querySelectorAll<HTMLAnchorElement>('a[href^="#"], area[href^="#"]')) {
    // Any other address would open the window's own page.
    link.setAttribute('href', `about:srcdoc${link.getAttribute('href')}`)
    link.setAttribute('target', '_self')
  }
  const policy = page.createElement('meta')
  policy.httpEquiv = 'Content-Security-Policy'
  policy.content = ARTIFACT_HTML_CSP
  const base = page.createElement('base')
  base.target = '_blank'
  page.head.prepend(policy, base)
  beginAt(page, place)
  return `<!doctype html>${page.documentElement.outerHTML}`
}
