import { isRecord } from '../json/index.ts'

/** Lays options over others. Their `metadata` is joined, everything else replaced. */
export function mergeModelOptions<Options extends object>(
  base: Options | undefined,
  next: Options | undefined,
): Options | undefined {
  if (!base || !next) return next ?? base
  const merged = { ...base, ...next }
  if ('metadata' in base && 'metadata' in next && isRecord(base.metadata) && isRecord(next.metadata)) {
    return { ...merged, metadata: { ...base.metadata, ...next.metadata } }
  }
  return merged
}
