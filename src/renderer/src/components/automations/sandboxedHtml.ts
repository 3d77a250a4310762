import { ARTIFACT_HTML_CSP } from '../../../../shared/documents/artifactHtml.ts'

/** An agent may have written a page that would hold up the window. */
const MAX_DELIVERABLE_PREVIEW_CHARS = 1_000_000

const STYLE = 'body{margin:0;padding:1rem;font-family:system-ui,sans-serif;overflow-wrap:anywhere}'

/** For a frame with `sandbox`: nothing in it runs, and nothing is loaded from outside. */
export function buildSandboxedHtmlDocument(source: string): string {
  const policy = `<meta http-equiv="Content-Security-Policy" content="${ARTIFACT_HTML_CSP}">`
  return `<!doctype html>${policy}<style>${STYLE}</style>${source.slice(0, MAX_DELIVERABLE_PREVIEW_CHARS)}`
}
