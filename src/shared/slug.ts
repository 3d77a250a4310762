/** Makes a part of a file's or branch's name from a text: "¿Qué API?" becomes "que-api". It may be empty. */
export function toSlug(text: string, maxLength = Infinity): string {
  const letters = text.toLowerCase().normalize('NFD').replaceAll(/\p{M}/gu, '')
  return letters
    .replaceAll(/[^a-z0-9]+/g, '-')
    .replace(/^-/, '')
    .slice(0, maxLength)
    .replace(/-$/, '')
}
