/*
 * Turns excerpts of documents into short summaries by asking a model. `splitIntoBatches` groups
 * the documents, and `summarizeBatch` puts one group into a question and passes the answer to
 * `parseAnswer`. Parsing drops single items it can't use, and the check in `summarizeBatch` then
 * fails the batch if a document has no summary left. The path ties each summary to its document
 * throughout.
 */
import { formatError, isRecord } from '@loomdesk/engine-shared'
import { localizedError } from '@loomdesk/ipc'
import { toSingleLine } from './excerpts.ts'

export interface BatchDocument {
  path: string
  mime: string
  excerpt: string
}

export interface Summary {
  summary: string
  keywords: string[]
}

export type AskModel = (question: { systemPrompt: string; userPrompt: string }) => Promise<string>

const MAX_BATCH_DOCUMENTS = 20
const MAX_BATCH_CHARS = 60_000
/** What the question says of each document besides its path and its excerpt. */
const DOCUMENT_CHARS = 120
/**
 * Further keywords are cut off, as the model may give more than the prompt asks for.
 */
const MAX_KEYWORDS = 8

/**
 * The names in this JSON are the ones `parseAnswer` reads, so both have to change together. The
 * length of a summary is requested here but not enforced there.
 */
const SYSTEM_PROMPT = [
  'Eres un indexador documental conciso. Recibes una lista de documentos con su ruta y extracto.',
  'Responde ÚNICAMENTE con un JSON válido de la forma:',
  '{"items":[{"path":"ruta/exacta","summary":"Resumen compacto en 1-2 frases (máximo 220 caracteres).","keywords":["clave1","clave2","clave3"]}]}',
  'Reglas:',
  '- Conserva exactamente el valor de "path" recibido.',
  '- Escribe en el idioma principal de cada documento (habitualmente español o inglés).',
  '- Describe qué contiene el documento y para qué sirve para que un agente sepa cuándo leerlo completo.',
  '- No inventes información fuera del extracto. Incluye entre 3 y 6 keywords útiles.',
].join('\n')

/** Documents that a model describes with one answer. */
export function splitIntoBatches(documents: readonly BatchDocument[]): BatchDocument[][] {
  const batches: BatchDocument[][] = []
  // The weight of the last batch alone, as earlier ones are not filled up any more.
  let chars = 0
  for (const document of documents) {
    const weight = document.excerpt.length + document.path.length + DOCUMENT_CHARS
    const batch = batches.at(-1)
    // With documents weighing 3,050 each, 19 make 57,950, and the twentieth would make 61,000, so
    // it starts a new batch. A document above the limit by itself still gets a batch of its own,
    // uncut.
    if (batch && batch.length < MAX_BATCH_DOCUMENTS && chars + weight <= MAX_BATCH_CHARS) {
      batch.push(document)
      chars += weight
    } else {
      batches.push([document])
      chars = weight
    }
  }
  return batches
}

/** Fails unless the model describes all of them. */
export async function summarizeBatch(batch: readonly BatchDocument[], ask: AskModel): Promise<Map<string, Summary>> {
  // Quoting keeps a path with quotes or line breaks on the one heading line.
  const blocks = batch.map(
    ({ path, mime, excerpt }, index) => `### [${index + 1}] path: ${JSON.stringify(path)} | mime: ${mime}\n${excerpt}`,
  )
  const userPrompt = `Resume e indexa estos ${batch.length} documento(s):\n\n${blocks.join('\n\n---\n\n')}`
  const summaries = parseAnswer(await ask({ systemPrompt: SYSTEM_PROMPT, userPrompt }))
  const missing = batch.find(({ path }) => !summaries.has(path))
  if (missing) throw unusable(`El modelo auxiliar no devolvió resumen para el documento "${missing.path}".`)
  return summaries
}

export function parseAnswer(answer: string): Map<string, Summary> {
  // Takes everything from the first brace to the last, so a fence or a sentence around the object
  // does no harm. A missing closing brace gives -1, which the next line refuses too.
  const [start, end] = [answer.indexOf('{'), answer.lastIndexOf('}')]
  if (start === -1 || end < start) throw unusable('La respuesta del indexador no contiene un JSON válido.')
  const value = parseJson(answer.slice(start, end + 1))
  if (!isRecord(value) || !Array.isArray(value.items)) {
    throw unusable('La respuesta del indexador no tiene la lista "items".')
  }
  // If a path comes twice, the later item wins.
  return new Map(
    value.items.filter(isRecord).flatMap(({ path, summary, keywords }): [string, Summary][] => {
      const name = typeof path === 'string' ? path.trim() : ''
      // Keywords that are not text or come out empty vanish here, before the limit is applied.
      const listed = Array.isArray(keywords) ? keywords.flatMap((keyword) => toText(keyword) || []) : []
      return name && toText(summary)
        ? [[name, { summary: toText(summary), keywords: listed.slice(0, MAX_KEYWORDS) }]]
        : []
    }),
  )
}

function toText(value: unknown): string {
  return typeof value === 'string' ? toSingleLine(value) : ''
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch (error) {
    throw unusable(`No se pudo interpretar la respuesta del indexador: ${formatError(error)}`, error)
  }
}

const unusable = (message: string, cause?: unknown) =>
  localizedError(message, 'documentFailures.unusableAnswer', undefined, cause)
