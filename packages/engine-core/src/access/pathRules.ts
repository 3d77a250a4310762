import { dirname, isAbsolute, resolve } from 'node:path'
import { formatError } from '@loomdesk/engine-shared'
import type { AccessAction, PathRule, ScopeOrigin } from './pathScope.ts'

export interface PathPattern {
  /** As it is written, so links may lead elsewhere. "/" is the whole file system, which has several roots on Windows. */
  root: string
  /** The folder that holds the root. */
  parent: string
  /** The root with everything below it, or only the entries directly inside it. */
  depth: 'subtree' | 'children'
}

export interface PathRuleError {
  text: string
  message: string
}

const kindWords: ReadonlyMap<string, PathRule['kind']> = new Map([
  ['leer', 'read'],
  ['escribir', 'write'],
  ['todo', 'Todo'],
])

const actionWords: ReadonlyMap<string, AccessAction> = new Map([
  ['permitir', 'allow'],
  ['preguntar', 'ask'],
  ['denegar', 'deny'],
])

/** How many texts of each kind are kept. */
const MAX_REMEMBERED = 10_000

/** Reads every rule that it can. Blank texts are skipped. */
export function parsePathRules(
  texts: readonly string[],
  origin: ScopeOrigin,
  defaultAction?: AccessAction,
): { rules: PathRule[]; errors: PathRuleError[] } {
  const rules: PathRule[] = []
  const errors: PathRuleError[] = []
  for (const text of texts) {
    if (text.trim() === '') continue
    try {
      rules.push(parsePathRule(text, origin, defaultAction))
    } catch (error) {
      errors.push({ text, message: formatError(error) })
    }
  }
  return { rules, errors }
}

/** Reads a rule such as "denegar Escribir(/etc/*)". */
function parsePathRule(text: string, origin: ScopeOrigin, defaultAction: AccessAction = 'allow'): PathRule {
  return { action: defaultAction, ...readRuleText(text), origin }
}

const readRuleText = rememberReading((text): Pick<PathRule, 'kind' | 'pattern'> & { action?: AccessAction } => {
  const rule = text.trim()
  const [, actionWord, kindWord, pattern] = /^(?:\[?(\w+)\]?\s+)?(\w+)\s*\((.+)\)$/.exec(rule) ?? []
  if (kindWord === undefined || pattern === undefined) {
    throw new Error(`Regla de ruta no reconocida: "${rule}". Forma esperada: [denegar] Leer(/ruta/**)`)
  }
  const kind = kindWords.get(kindWord.toLowerCase())
  if (!kind) throw new Error(`Tipo de acceso no reconocido en "${rule}": usa Leer, Escribir o Todo`)
  const action = actionWord === undefined ? undefined : actionWords.get(actionWord.toLowerCase())
  if (actionWord !== undefined && !action) {
    throw new Error(`Acción no reconocida en "${rule}": usa permitir, preguntar o denegar`)
  }
  parsePathPattern(pattern)
  return { kind, pattern: pattern.trim(), ...(action && { action }) }
})

/** An absolute path, or one that ends in "/**" or "/*". Anywhere else a star is an ordinary character. */
export const parsePathPattern = rememberReading((pattern): PathPattern => {
  const text = process.platform === 'win32' ? pattern.trim().replaceAll('\\', '/') : pattern.trim()
  if (text === '') throw new Error('Un patrón de ruta no puede estar vacío')
  // The slash stays: "C:" alone would not be absolute.
  const path = text.replace(/(?<=\/)\*\*?$/, '')
  if (!isAbsolute(path)) throw new Error(`Un patrón de ruta debe ser absoluto: "${pattern}"`)
  const root = path === '/' ? path : resolve(path)
  return { root, parent: dirname(root), depth: text.endsWith('/*') ? 'children' : 'subtree' }
})

/** Reads each text once: the same rules are needed again for every tool call. */
function rememberReading<T>(read: (text: string) => T): (text: string) => T {
  const known = new Map<string, T>()
  return (text) => {
    const remembered = known.get(text)
    if (remembered !== undefined) return remembered
    const value = read(text)
    if (known.size >= MAX_REMEMBERED) known.clear()
    known.set(text, value)
    return value
  }
}

const lockedOrigins: ReadonlySet<ScopeOrigin> = new Set(['project', 'system'])
const originsByPrecedence: readonly ScopeOrigin[] = ['system', 'project', 'profile', 'user', 'grant']

/** Joins the rules of several origins. Those of the project and the host are locked: a session cannot loosen them. */
export function mergeRuleLayers(layers: readonly { origin: ScopeOrigin; rules: readonly PathRule[] }[]): PathRule[] {
  return originsByPrecedence
    .flatMap((origin) => layers.filter((layer) => layer.origin === origin))
    .flatMap(({ origin, rules }) => rules.map((rule) => ({ ...rule, origin, locked: lockedOrigins.has(origin) })))
}
