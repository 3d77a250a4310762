/*
 * Checks a request body against the rules of the API behind its path and throws a `RequestFault`
 * at the first one broken. `checkPublishedRules` first walks the whole body for malformed strings
 * and pictures, whatever the path. Then it picks the list of allowed fields and the checks of the
 * conversation by path, with chat completions as the fallback. The checks go through `expectThat`,
 * so their order decides which fault a client sees when several apply.
 */
import { isRecord } from '@loomdesk/engine-shared'
import { type JsonObject, listOf, textOf } from './api.ts'
import { RequestFault } from './conversation.ts'

// What the hosted APIs say that they refuse, or are known to. Each of these rules ends a session for good when a message
// breaks it, since every later request carries the message again.

const MEBIBYTE = 1024 * 1024

/**
 * Names of top-level fields, separated by spaces because `checkFields` splits them there. A field
 * missing here makes strict mode refuse requests that carry it.
 */
const FIELDS = {
  messages:
    'model messages system max_tokens metadata stop_sequences stream temperature thinking tools tool_choice top_k top_p cache_control output_config service_tier container context_management',
  responses:
    'model input instructions include max_output_tokens metadata parallel_tool_calls prompt_cache_key prompt_cache_retention reasoning safety_identifier service_tier store stream stream_options temperature text tool_choice tools top_p truncation',
  // The last field is for own servers: clients take an address of this computer for one.
  chat: 'model messages frequency_penalty max_completion_tokens max_tokens metadata parallel_tool_calls presence_penalty reasoning_effort response_format seed stop store stream stream_options temperature thinking tool_choice tools top_p user chat_template_kwargs',
  google:
    'model stream contents systemInstruction tools toolConfig generationConfig safetySettings cachedContent labels',
  router: 'cache_control reasoning session_id provider',
}

/** Refuses what the API behind a path refuses. */
export function checkPublishedRules(path: string, body: JsonObject): void {
  const pictures: Picture[] = []
  // Fills `pictures` before the branches below, since `checkMessages` limits their number and size
  // together.
  visit(body, pictures)
  pictures.forEach(checkPicture)
  if (path === '/v1/messages') {
    checkFields(body, FIELDS.messages)
    checkMessages(body, pictures)
  } else if (path.endsWith('/responses')) {
    checkFields(body, FIELDS.responses)
    checkResponses(listOf(body.input))
    // Only the input is searched for the word, so having it in `instructions` is not enough.
    checkJsonMode(body.text, body.input)
  } else if (path === '/v1beta/generateContent') {
    checkFields(body, FIELDS.google)
    checkContents(listOf(body.contents))
  } else {
    // Routers know models of many makers, and fields of their own.
    const isRouter = textOf(body.model).includes('/')
    // A slash in the model, as in `maker/model`, marks a router and adds its fields to the chat
    // ones.
    checkFields(body, isRouter ? `${FIELDS.chat} ${FIELDS.router}` : FIELDS.chat)
    checkChatCompletions(listOf(body.messages))
    checkJsonMode(body.response_format, body.messages)
  }
}

function checkMessages(body: JsonObject, pictures: readonly Picture[]): void {
  const messages = listOf(body.messages)
  expectThat(messages[0]?.role === 'user', 'messages: first message must use the "user" role')
  expectThat(messages.at(-1)?.role === 'user', 'This model does not support assistant message prefill.')
  const { budget_tokens: budget = 0, block_binding: binding } = (body.thinking ?? {}) as JsonObject
  // A missing `max_tokens` becomes NaN, which is greater than nothing, so it is refused too.
  // Without a budget the limit must still be above 0.
  expectThat(Number(body.max_tokens) > Number(budget), '`max_tokens` must be greater than `thinking.budget_tokens`')
  // Four occurrences split the JSON into five pieces. The name quoted inside a message's text does
  // not count, because its quotes are escaped there.
  expectThat(JSON.stringify(body).split('"cache_control"').length <= 5, 'A maximum of 4 blocks with cache_control')
  expectThat(pictures.length <= 100, 'Too many images: at most 100 are allowed')
  const isMany = pictures.length > 20
  // A picture that is no PNG has side 0 and passes.
  expectThat(!isMany || pictures.every(({ side }) => side <= 2000), 'many-image requests: at most 2000 pixels')

  // Any `block_binding` in the request, whatever its value, lifts the rule for bound models.
  checkThoughts(messages, { hasBudget: Number(budget) > 0, isBound: isBound(body.model) && binding === undefined })

  // Ids gathered over the whole conversation in order, so a result passes only behind its call,
  // and an id cannot return in a later message.
  const calls = new Set<string>()
  for (const { role, content } of messages) {
    const blocks = listOf(content)
    expectThat(textOf(content) !== '' || blocks.length > 0, 'messages: must have non-empty content')
    // Concerns messages of the assistant, where something must follow the thought.
    expectThat(role === 'user' || blocks.at(-1)?.type !== 'thinking', 'The final block cannot be `thinking`.')
    for (const { type, id, is_error: isError, tool_use_id: resultOf, content: result } of blocks) {
      if (type === 'tool_use') {
        const callId = textOf(id)
        expectThat(/^[\w-]+$/.test(callId), 'tool_use.id: String should match pattern')
        expectThat(!calls.has(callId), '`tool_use` ids must be unique')
        calls.add(callId)
      }
      if (type !== 'tool_result') continue
      expectThat(calls.has(textOf(resultOf)), 'unexpected `tool_use_id` found in `tool_result` blocks')
      const parts = listOf(result)
      // A failed result needs some content, as a string or as parts, and the next check allows no
      // parts but text.
      expectThat(!isError || textOf(result) !== '' || parts.length > 0, 'content cannot be empty if `is_error` is true')
      expectThat(
        !isError || parts.every((part) => part.type === 'text'),
        'all content must be text if `is_error` is true',
      )
      const isBlank = parts.some((part) => part.type === 'text' && !textOf(part.text).trim())
      expectThat(!isBlank, 'text content blocks must be non-empty')
    }
  }
}

const isThought = ({ type }: JsonObject) => type === 'thinking' || type === 'redacted_thinking'

/** Whether a model's thoughts hold only behind the messages that were there before. */
const isBound = (model: unknown) => /claude-[a-z]+-5-[1-9]/.test(textOf(model))

function checkThoughts(messages: readonly JsonObject[], { hasBudget, isBound }: Record<string, boolean>): void {
  // Finds the last message in which the user asks something, passing over those that bring tool
  // results. For a question, a call and its result, this is index 0, and the answer to inspect is
  // at index 1.
  const question = messages.findLastIndex(
    ({ role, content }) => role === 'user' && !listOf(content).some(({ type }) => type === 'tool_result'),
  )
  const [first] = listOf(messages[question + 1]?.content)
  // Only the start of the answer to that question counts. When no answer follows yet, `first` is
  // undefined and the rule holds.
  expectThat(!hasBudget || !first || isThought(first), 'Expected `thinking` or `redacted_thinking`')
  // Real services refuse only changes before a thought. This server cannot see those, so it refuses any thought.
  const hasThoughts = messages.some(({ content }) => listOf(content).some(isThought))
  expectThat(!isBound || !hasThoughts, 'The messages before a `thinking` block have changed since it was written')
}

function checkResponses(input: readonly JsonObject[]): void {
  for (const [index, { type, call_id: callId, name }] of input.entries()) {
    if (type === 'function_call' || type === 'function_call_output') {
      expectThat(textOf(callId).length <= 64, "'call_id': string too long. Expected a string with maximum length 64")
    }
    if (type === 'function_call') checkName(name)
    const next = input[index + 1]
    // Any item with the assistant's role will do, whatever its type.
    const isFollowed = next !== undefined && (next.type === 'function_call' || next.role === 'assistant')
    // Several reasoning items may stand in a row, as each is checked by itself: reasoning,
    // reasoning, call passes, while reasoning before a user message or at the end does not.
    expectThat(type !== 'reasoning' || isFollowed || next?.type === 'reasoning', 'reasoning without its following item')
  }
}

function checkJsonMode(format: unknown, messages: unknown): void {
  // `JSON.stringify` gives undefined for a missing format, hence the optional call.
  const isForced = JSON.stringify(format)?.includes('"json_object"')
  expectThat(!isForced || /json/i.test(JSON.stringify(messages)), "Messages must contain the word 'json' in some form")
}

function checkContents(contents: readonly JsonObject[]): void {
  expectThat(contents.at(-1)?.role === 'user', 'Please ensure that the conversation ends with a user turn')
  for (const [index, { role, parts }] of contents.entries()) {
    expectThat(role === 'user' || role === 'model', 'Please use a valid role: user, model.')
    expectThat(listOf(parts).length > 0, 'contents.parts must not be empty.')
    // Two calls need exactly two responses in the very next entry. Behind the last entry the count
    // is 0, so a call there is refused.
    const calls = countParts(contents[index], 'functionCall')
    expectThat(
      calls === 0 || calls === countParts(contents[index + 1], 'functionResponse'),
      'the number of function response parts must be equal to the number of function call parts',
    )
  }
}

function countParts(turn: JsonObject | undefined, field: string): number {
  return listOf(turn?.parts).filter((part) => part[field] !== undefined).length
}

function checkChatCompletions(messages: readonly JsonObject[]): void {
  // Ids of the latest calls that still lack a tool message.
  let unanswered = new Set<string>()
  for (const { role, content, tool_calls: toolCalls, tool_call_id: resultOf } of messages) {
    if (role === 'tool') {
      // `delete` tells whether the id was there and strikes it off at once, so a second result for
      // the same call is refused.
      expectThat(unanswered.delete(textOf(resultOf)), 'A tool message must follow the message with its tool call.')
      continue
    }
    // Reached by any message that is not from a tool, so a user message cannot come between a call
    // and its results.
    expectThat(unanswered.size === 0, 'Tool calls must be followed by tool messages responding to each of them.')
    const calls = listOf(toolCalls)
    expectThat(role !== 'assistant' || Boolean(content) || calls.length > 0, 'content or tool_calls must be set')
    unanswered = new Set(calls.map(({ id }) => textOf(id)))
    for (const { id, function: called } of calls) {
      expectThat(textOf(id).length <= 40, "'tool_calls[0].id': string too long. Expected at most 40 characters")
      checkName((called as JsonObject).name)
    }
  }
}

interface Picture {
  mediaType: string
  base64: string
  /** The longer one, in pixels. Only known of PNG pictures. */
  side: number
}

/** Collects the pictures of a request, and refuses text that is no Unicode. */
function visit(value: unknown, pictures: Picture[]): void {
  if (typeof value === 'string') {
    // Half of a surrogate pair, as left by cutting a string inside an emoji, fails here.
    expectThat(value.isWellFormed(), 'The request body is not valid JSON: no low surrogate in string')
    // The string must be a data URL from start to end, so one quoted within a longer text is no
    // picture. The `s` flag lets the data contain line breaks.
    const [, mediaType, base64] = /^data:([^;,]*);base64,(.*)$/s.exec(value) ?? []
    if (mediaType !== undefined && base64 !== undefined) pictures.push(toPicture(mediaType, base64))
  } else if (isRecord(value) && typeof (value.media_type ?? value.mimeType) === 'string') {
    // Not searched any deeper, so the data is not taken for ordinary text.
    pictures.push(toPicture(textOf(value.media_type ?? value.mimeType), textOf(value.data)))
  } else if (typeof value === 'object' && value !== null) {
    // Works for arrays as well as objects. Keys are visited too, since they can hold malformed
    // text like values.
    for (const [key, member] of Object.entries(value)) {
      visit(key, pictures)
      visit(member, pictures)
    }
  }
}

function toPicture(mediaType: string, base64: string): Picture {
  // 32 characters of base64 are 24 bytes, just enough for a PNG's width at byte 16 and its height
  // at byte 20.
  const head = Buffer.from(base64.slice(0, 32), 'base64')
  const side =
    mediaType === 'image/png' && head.length === 24 ? Math.max(head.readUInt32BE(16), head.readUInt32BE(20)) : 0
  // The side is 0 for other formats and for data too short to hold the header, so limits on pixels
  // do not apply to them.
  return { mediaType, base64, side }
}

/**
 * Matched against latin1 text, where one character is one byte. WebP has four bytes of size after
 * `RIFF`, and the `s` flag lets one of them be a line break.
 */
const SIGNATURES: Readonly<Record<string, RegExp>> = {
  'image/png': /^\x89PNG/,
  'image/jpeg': /^\xFF\xD8\xFF/,
  'image/gif': /^GIF8/,
  'image/webp': /^RIFF....WEBP/s,
}

function checkPicture({ mediaType, base64, side }: Picture): void {
  const signature = SIGNATURES[mediaType]
  expectThat(signature !== undefined, 'media_type: Input should be image/jpeg, image/png, image/gif or image/webp')
  const head = Buffer.from(base64.slice(0, 32), 'base64').toString('latin1')
  // `expectThat` does not narrow the type, so the optional call stays, though the check above has
  // already thrown for an unknown type.
  expectThat(signature?.test(head), `The image was specified using the ${mediaType} media type, but is none.`)
  // Measures the base64 text, not the decoded picture: 5,242,880 characters hold about 3.9 million
  // bytes.
  expectThat(base64.length <= 5 * MEBIBYTE, 'image exceeds 5 MB maximum')
  expectThat(side <= 8000, 'image dimensions exceed max allowed size: 8000 pixels')
}

function checkFields(body: JsonObject, known: string): void {
  // Looks at the top level only, and names all unknown fields in one fault.
  const unknown = Object.keys(body).filter((name) => !known.split(' ').includes(name))
  expectThat(unknown.length === 0, `${unknown.join(', ')}: Extra inputs are not permitted`)
}

function checkName(name: unknown): void {
  expectThat(/^[\w-]{1,64}$/.test(textOf(name)), "'name': string does not match pattern")
}

/**
 * Takes undefined as a failure, as optional calls may give it.
 */
function expectThat(isTrue: boolean | undefined, fault: string): void {
  if (!isTrue) throw new RequestFault(fault)
}
