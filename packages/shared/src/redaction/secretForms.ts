/** Shorter pieces of a secret, and shorter lines of it, are found in ordinary text as well. */
const SHORTEST_PIECE = 6
const SHORTEST_LINE = 8

/** How a program may print a secret. */
export function listSecretForms(secret: string): string[] {
  const bytes = Buffer.from(secret)
  const inAddress = encodeURIComponent(secret.toWellFormed())
  // A form also encodes some signs that an address may hold.
  const inForm = new URLSearchParams([['', secret]]).toString().slice(1)
  const lines = secret.split(/\r?\n/).map((line) => line.trim())
  return [
    secret,
    ...listBase64Forms(bytes),
    bytes.toString('hex'),
    bytes.toString('hex').toUpperCase(),
    ...[inAddress, inAddress.replaceAll('%20', '+'), inForm].flatMap((encoded) => [
      encoded,
      encoded.toLowerCase(),
      encoded.replaceAll(/%../g, (sign) => sign.toLowerCase()),
    ]),
    JSON.stringify(secret).slice(1, -1),
    // Between single quotes, between double ones, and bare.
    secret.replaceAll("'", String.raw`'\''`),
    secret.replaceAll(/["\\$`]/g, String.raw`\$&`),
    secret.replaceAll(/[^\w\-.,:/@%+=\n]/g, String.raw`\$&`),
    ...(lines.length > 1 ? lines.filter(({ length }) => length >= SHORTEST_LINE) : []),
    // As `echo $SECRET` prints it, without quotes.
    ...[secret.trim().split(/\s+/).join(' ')].filter(({ length }) => length >= SHORTEST_PIECE),
  ]
}

/** What stands before a secret decides how its bytes fall into the groups of base64. Only whole groups are always the same. */
function listBase64Forms(bytes: Buffer): string[] {
  const forms = [0, 1, 2].flatMap((shift) => {
    const encoded = Buffer.concat([Buffer.alloc(shift), bytes])
      .toString('base64')
      .replaceAll('=', '')
    const isWhole = (bytes.length + shift) % 3 === 0
    const stable = encoded.slice(shift === 0 ? 0 : shift + 1, isWhole ? undefined : -1)
    return [...(shift === 0 ? [encoded] : []), ...(stable.length >= SHORTEST_PIECE ? [stable] : [])]
  })
  return forms.flatMap((form) => [form, form.replaceAll('+', '-').replaceAll('/', '_')])
}
