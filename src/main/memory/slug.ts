/** Makes a part of a file's name from a text: "¿Qué API?" becomes "que-api". It may be empty. */
export function toSlug(text: string): string {
  const letters = text.toLowerCase().normalize('NFD').replaceAll(/\p{M}/gu, '')
  return letters.replaceAll(/[^a-z0-9]+/g, '-').replaceAll(/^-|-$/g, '')
}
