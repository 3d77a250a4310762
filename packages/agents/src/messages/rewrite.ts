import { type ContentBlock, isRecord, type ProviderMessage } from '@loomdesk/engine-shared'

// What these functions leave as it was comes back as the same object: a long conversation is never copied.

/** Maps a list from its end. */
export function mapUnlessSame<Item>(items: Item[], map: (item: Item) => Item): Item[] {
  let result = items
  for (let index = items.length - 1; index >= 0; index--) {
    const item = items[index] as Item
    const mapped = map(item)
    if (mapped === item) continue
    if (result === items) result = [...items]
    result[index] = mapped
  }
  return result
}

export function withField<Target extends object, Key extends keyof Target>(
  target: Target,
  key: Key,
  value: Target[Key],
): Target {
  return target[key] === value ? target : { ...target, [key]: value }
}

export function rewriteBlocks(message: ProviderMessage, rewrite: (block: ContentBlock) => ContentBlock) {
  const { content } = message
  return typeof content === 'string' ? message : withField(message, 'content', mapUnlessSame(content, rewrite))
}

/** Rewrites values at any depth. `rewrite` answers nothing for a value whose members it wants to see. */
export function rewriteDeep(value: unknown, rewrite: (value: unknown) => unknown): unknown {
  const rewritten = rewrite(value)
  if (rewritten !== undefined) return rewritten
  if (Array.isArray(value)) return mapUnlessSame(value, (item) => rewriteDeep(item, rewrite))
  if (!isRecord(value)) return value
  let result = value
  for (const key of Object.keys(value)) result = withField(result, key, rewriteDeep(value[key], rewrite))
  return result
}
