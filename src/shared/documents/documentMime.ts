const office = 'application/vnd.openxmlformats-officedocument'
const openDocument = 'application/vnd.oasis.opendocument'

const byExtension: ReadonlyMap<string, string> = new Map(
  Object.entries({
    'text/markdown': 'md markdown mdx',
    'text/plain':
      'txt log rst adoc org tex ini cfg conf env properties toml yaml yml sh bash zsh fish ps1 bat sql diff patch gitignore editorconfig c h cc cpp hpp cs go java kt swift rs rb php pl lua r jl dart scala ex exs erl hs clj vue svelte graphql proto tf gradle cmake srt vtt bib',
    'text/html': 'html htm',
    'text/css': 'css scss sass less',
    'text/csv': 'csv',
    'text/tab-separated-values': 'tsv',
    'text/javascript': 'js mjs cjs jsx',
    'text/x-typescript': 'ts mts cts tsx',
    'text/x-python': 'py',
    'text/xml': 'xml xsl xsd plist',
    'text/calendar': 'ics',
    'application/json': 'json jsonc jsonl ndjson ipynb geojson',
    'application/pdf': 'pdf',
    'application/rtf': 'rtf',
    'application/zip': 'zip',
    'application/gzip': 'gz tgz',
    'application/epub+zip': 'epub',
    'application/msword': 'doc',
    'application/vnd.ms-excel': 'xls',
    'application/vnd.ms-excel.sheet.macroEnabled.12': 'xlsm',
    'application/vnd.ms-powerpoint': 'ppt',
    [`${office}.wordprocessingml.document`]: 'docx',
    [`${office}.spreadsheetml.sheet`]: 'xlsx',
    [`${office}.presentationml.presentation`]: 'pptx',
    [`${openDocument}.text`]: 'odt',
    [`${openDocument}.spreadsheet`]: 'ods',
    [`${openDocument}.presentation`]: 'odp',
    'image/png': 'png',
    'image/jpeg': 'jpg jpeg',
    'image/gif': 'gif',
    'image/webp': 'webp',
    'image/avif': 'avif',
    'image/bmp': 'bmp',
    'image/tiff': 'tif tiff',
    'image/heic': 'heic heif',
    'image/x-icon': 'ico',
    'image/svg+xml': 'svg',
    'audio/mpeg': 'mp3',
    'audio/wav': 'wav',
    'audio/ogg': 'ogg oga',
    'audio/mp4': 'm4a',
    'video/mp4': 'mp4 m4v',
    'video/webm': 'webm',
    'video/quicktime': 'mov',
    'font/woff': 'woff',
    'font/woff2': 'woff2',
    'font/ttf': 'ttf',
    'font/otf': 'otf',
  }).flatMap(([mime, extensions]) => extensions.split(' ').map((extension) => [extension, mime] as const)),
)

/** Tells the media type of a file by its name. */
export function documentMimeFor(path: string): string {
  const [, extension = ''] = /[^/\\]\.([^./\\]*)$/.exec(path.toLowerCase()) ?? []
  // Names such as README, Makefile and .gitignore are those of texts.
  return byExtension.get(extension) ?? (extension === '' ? 'text/plain' : 'application/octet-stream')
}

/** Such a file is no text, whatever its bytes look like. */
export function isBinaryMime(mime: string): boolean {
  return /^(?:image\/(?!svg)|audio|video|font|application\/(?!json|octet-stream))/.test(mime)
}

export function isTextMime(mime: string): boolean {
  return mime.startsWith('text/') || mime === 'application/json'
}
