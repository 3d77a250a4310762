/*
 * Turns each block of a message into exactly one block, without changing the input. Tool results
 * are followed into their own content, so pictures nested there are converted as well, and blocks
 * of unknown type pass through.
 */
import { isRecord, parseDataUrlImage } from '@loomdesk/engine-shared'

/**
 * Brings the content of a stored message to today's form. Earlier versions had other names for pictures, calls and results.
 * Text stays as it is.
 */
export function toCurrentContent(content: unknown): unknown {
  return Array.isArray(content) ? content.map(toCurrentBlock) : content
}

function toCurrentBlock(block: unknown): unknown {
  if (!isRecord(block)) return block
  switch (block['type']) {
    case 'image':
    case 'image_url':
      return toImage(block) ?? block
    case 'tool_result':
      return { ...block, content: toCurrentContent(block['content']) }
    case 'tool-call': {
      // `input` wins over `args`; a call with neither gets an empty object.
      const { toolCallId: id, toolName: name, input, args } = block
      return { type: 'tool_use', id, name, input: input ?? args ?? {} }
    }
    case 'tool-result': {
      // `output` steps in only where `result` is undefined.
      const { toolCallId, toolName: name, output, result = output, isError } = block
      const content = toCurrentContent(
        isRecord(result) && Array.isArray(result['content']) ? result['content'] : result,
      )
      // Other values become JSON text: { ok: true } is kept as '{"ok":true}', and a missing result
      // as 'null'.
      const isStorable = typeof content === 'string' || Array.isArray(content)
      return {
        type: 'tool_result',
        tool_use_id: toolCallId,
        name,
        content: isStorable ? content : JSON.stringify(content ?? null),
        is_error: isError,
      }
    }
    default:
      return block
  }
}

/** Nothing for a picture that has today's form, or lies elsewhere. */
function toImage({ data, mediaType, mimeType, source, image_url: link }: Record<string, unknown>) {
  if (typeof data === 'string') return mediaType ? undefined : { type: 'image', data, mediaType: mimeType }
  const place = source ?? link
  if (isRecord(place) && typeof place['data'] === 'string') {
    return { type: 'image', data: place['data'], mediaType: place['media_type'] }
  }
  // The place may be the link itself or a record with a `url`. A web address gives undefined, so
  // the caller keeps the block.
  const url = isRecord(place) ? place['url'] : place
  return typeof url === 'string' && url.startsWith('data:') ? parseDataUrlImage(url) : undefined
}
