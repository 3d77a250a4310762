/**
 * What an HTML document may load wherever it is shown or exported: nothing from outside. It is static, with its styles inline
 * and its pictures and fonts as data addresses.
 */
export const ARTIFACT_HTML_CSP = "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:"
