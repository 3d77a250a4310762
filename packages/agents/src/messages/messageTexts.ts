/*
 * Hands the readable texts of messages to a callback together with their kind, so that one
 * function can treat each kind by its own rule. Control goes from message to block to result
 * entry, and values of no fixed shape are searched for nested strings, past media data. The same
 * walk also serves to measure: a callback that returns its text unchanged just looks.
 */
import { type ContentBlock, isRecord, type ProviderMessage } from '@loomdesk/engine-shared'
import { mapUnlessSame, rewriteBlocks, rewriteDeep, withField } from './rewrite.ts'

export type TextKind = 'user' | 'assistant' | 'thinking' | 'file' | 'tool-input' | 'tool-result'

/** Rewrites every text that a model reads of a conversation, from its end. */
export function rewriteTexts(
  messages: ProviderMessage[],
  rewrite: (text: string, kind: TextKind) => string,
): ProviderMessage[] {
  return mapUnlessSame(messages, (message) => {
    const { role, content } = message
    if (typeof content === 'string') return withField(message, 'content', rewrite(content, role))
    // Text blocks pass no kind, so the role of their message fills in: a text block in a user
    // message arrives as 'user'.
    return rewriteBlocks(message, (block) => rewriteBlock(block, (text, kind = role) => rewrite(text, kind)))
  })
}

function rewriteBlock(block: ContentBlock, rewrite: (text: string, kind?: TextKind) => string): ContentBlock {
  switch (block.type) {
    case 'text':
      return withField(block, 'text', rewrite(block.text))
    case 'thinking':
      return withField(block, 'thinking', rewrite(block.thinking, 'thinking'))
    case 'file':
      return withField(block, 'content', rewrite(block.content, 'file'))
    case 'tool_use':
      return withField(
        block,
        'input',
        rewriteNestedTexts(block.input, (text) => rewrite(text, 'tool-input')),
      )
    case 'tool_result': {
      const rewriteResult = (text: string) => rewrite(text, 'tool-result')
      const { content } = block
      if (typeof content === 'string') return withField(block, 'content', rewriteResult(content))
      // Each entry is rewritten by itself, so a limit in the callback holds per text: with 100
      // characters, two entries of 80 both stay whole.
      const entries = mapUnlessSame(content, (entry) => rewriteResultEntry(entry, rewriteResult))
      return withField(block, 'content', entries)
    }
    case 'image':
    case 'redacted_thinking':
    default:
      return block
  }
}

/**
 * Text and file entries change in one field, which keeps a file's `path` intact. In other entries,
 * nested strings count as text too.
 */
function rewriteResultEntry(entry: unknown, rewrite: (text: string) => string): unknown {
  if (isTextEntry(entry)) return withField(entry, 'text', rewrite(entry.text))
  if (isFileEntry(entry)) return withField(entry, 'content', rewrite(entry.content))
  return rewriteNestedTexts(entry, rewrite)
}

/** The data of images and other media are no text. */
export function rewriteNestedTexts(value: unknown, rewrite: (text: string) => string): unknown {
  return rewriteDeep(value, (member) => {
    if (typeof member === 'string') return rewrite(member)
    return isBinaryContentLike(member) ? member : undefined
  })
}

/**
 * Lengths are not added up: for a limit of 10, two strings of 6 give false, and so does one of
 * exactly 10.
 */
export function hasTextLongerThan(maxChars: number, value: unknown): boolean {
  let isFound = false
  rewriteNestedTexts(value, (text) => {
    isFound ||= text.length > maxChars
    return text
  })
  return isFound
}

/** Blocks of ours name a `mediaType`, those of MCP tools a `mimeType`. */
function isBinaryContentLike(value: unknown): boolean {
  // `data` alone is not enough: without a media type beside it, its string is rewritten like other
  // text.
  return isRecord(value) && typeof value.data === 'string' && typeof (value.mediaType ?? value.mimeType) === 'string'
}

export function isTextEntry(entry: unknown): entry is { type: 'text'; text: string } {
  return isRecord(entry) && entry.type === 'text' && typeof entry.text === 'string'
}

/**
 * `path` stays unknown because only `content` is checked here.
 */
export function isFileEntry(entry: unknown): entry is { type: 'file'; path: unknown; content: string } {
  return isRecord(entry) && entry.type === 'file' && typeof entry.content === 'string'
}
