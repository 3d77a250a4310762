import { isRecord } from '@loomdesk/engine-shared'
import type { ReasoningSupport } from '@loomdesk/ipc/areas/provider'
import { rankEffort } from '../../../shared/effortScale.ts'
import type { DiscoveredModel } from './discoveredModel.ts'
import { NO_MODEL_LIST } from './explainFailure.ts'

type Entry = Readonly<Record<string, unknown>>

const CONTEXT_FIELDS = ['context_window', 'context_length', 'contextLength', 'max_model_len']
const EFFORT_FIELDS = [
  'supported_reasoning_levels',
  'supported_reasoning_efforts',
  'reasoning_levels',
  'reasoning_efforts',
  'supportedReasoningLevels',
  'supportedReasoningEfforts',
  'reasoningLevels',
  'reasoningEfforts',
  'reasoning',
  'effort',
]
/** What an object of efforts says besides their names. */
const NO_EFFORTS = new Set(['enabled', 'supported', 'adaptive', 'types', 'effort', 'levels', 'supported_levels'])
/** The fields with which OpenRouter describes how a model thinks. */
const ROUTER_FIELDS = ['mandatory', 'supported_efforts', 'supports_max_tokens']
/** What Together AI calls the models that one can talk to. */
const TALKING_TYPES: readonly unknown[] = ['chat', 'language', 'code']

/** Reads the answer of "/models", to which every server adds fields of its own. */
export function parseOpenAiModelList(answer: unknown): DiscoveredModel[] {
  // Some servers say with status 200 that they do not know the address. Taken for a list, that would empty the stored one.
  if (isRecord(answer) && answer.error && !answer.data) throw new Error(NO_MODEL_LIST)
  const entries = Array.isArray(answer)
    ? answer.filter(isRecord).filter(({ type }) => type === undefined || TALKING_TYPES.includes(type))
    : readEntries(answer, 'data')
  return entries
    .map((entry) => ({
      id: readId(entry.id),
      displayName: [entry.name, entry.display_name].map(trimmed).find(Boolean),
      contextLength: readTokens(firstPresent(entry, CONTEXT_FIELDS)),
      reasoning: readRouterReasoning(entry.reasoning),
      reasoningEfforts: extractReasoningEfforts(entry),
      capabilities:
        Array.isArray(entry.input_modalities) && entry.input_modalities.includes('image') ? ['images'] : undefined,
    }))
    .filter(({ id }) => id !== '')
}

/** The objects of a list inside an answer. */
export function readEntries(answer: unknown, field: string): Entry[] {
  const list = isRecord(answer) ? answer[field] : undefined
  return Array.isArray(list) ? list.filter(isRecord) : []
}

export function readId(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : ''
}

export function readTokens(value: unknown): number | undefined {
  return Number.isSafeInteger(value) && Number(value) > 0 ? Number(value) : undefined
}

function readRouterReasoning(reasoning: unknown): ReasoningSupport | undefined {
  if (!isRecord(reasoning) || !ROUTER_FIELDS.some((field) => field in reasoning)) return undefined
  const efforts = readEfforts(reasoning.supported_efforts)
  return {
    effortLevels: efforts.filter((effort) => effort !== 'none').toSorted((a, b) => rankEffort(a) - rankEffort(b)),
    canDisableThinking: reasoning.mandatory === false || efforts.includes('none'),
  }
}

function extractReasoningEfforts(entry: Entry): string[] | undefined {
  const efforts = new Set(readEfforts(firstPresent(entry, EFFORT_FIELDS)))
  return efforts.size > 0 ? [...efforts] : undefined
}

function readEfforts(value: unknown): string[] {
  if (typeof value === 'string') return isEffort(value) ? [value.trim()] : []
  if (Array.isArray(value)) {
    return value.flatMap((item: unknown) =>
      readEfforts(isRecord(item) ? firstPresent(item, ['effort', 'level', 'name', 'value']) : trimmed(item)),
    )
  }
  if (!isRecord(value)) return []
  const named = [value.effort, value.levels, value.supported_levels, value.supported].flatMap(readEfforts)
  const keys = Object.keys(value).filter((key) => !NO_EFFORTS.has(key) && isEffort(key))
  return [...named, ...keys.filter((key) => value[key] !== false && value[key] !== null)]
}

/** "default_level" and its like say which effort is the usual one. */
function isEffort(name: string): boolean {
  return name.trim() !== '' && !/^\s*default/i.test(name)
}

function firstPresent(entry: Entry, fields: readonly string[]): unknown {
  return fields.map((field) => entry[field]).find((value) => value !== undefined && value !== null)
}

function trimmed(value: unknown): string | undefined {
  return typeof value === 'string' ? value.trim() : undefined
}
