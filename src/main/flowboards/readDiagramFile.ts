import { formatError } from '@loomdesk/engine-shared'
import { type FlowboardDiagram, FlowboardDiagramSchema } from '@loomdesk/ipc/areas/flowboard'
import { z } from 'zod'
import { findUnknownValues } from '../../shared/flowboards/diagram.ts'

/** Answers the diagram of an exported file, or what is wrong with it. Nothing of a file is taken that is not whole. */
export function readDiagramFile(text: string): { ok: true; diagram: FlowboardDiagram } | { ok: false; detail: string } {
  let content: unknown
  try {
    content = JSON.parse(text)
  } catch (error) {
    return { ok: false, detail: formatError(error) }
  }
  const { success, data, error } = FlowboardDiagramSchema.safeParse(content)
  if (!success) return { ok: false, detail: z.prettifyError(error) }
  const unknown = findUnknownValues(data)
  return unknown.length > 0 ? { ok: false, detail: unknown.join(', ') } : { ok: true, diagram: data }
}
