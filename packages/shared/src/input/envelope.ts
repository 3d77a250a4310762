/**
 * A user's message is stored inside light tags that tell the model how it was sent. These functions write the tags and
 * take them off again for whoever reads the message.
 */

export type AgentMode = 'plan' | 'act' | 'yolo'

export interface UserCommand {
  /** The command's name without its slash. */
  slash: string
  content: string
}

const MODE_INSTRUCTIONS: Record<AgentMode, string> = {
  plan: 'Plan mode: look into the task and answer with a plan. You may read and search. Whatever would change something is refused until the user leaves plan mode.',
  act: 'Act mode: carry the task out. Some tool calls may wait for the approval of the user.',
  yolo: 'Yolo mode: carry the task out. Tools run without asking the user, so take care with what cannot be undone.',
}

const SQUAD_TASK_PREFIX = 'spawn a squad of agents for the following task:'

/**
 * Marks a prompt with the mode in which it is sent. The instruction for the model stands beside the prompt, in a notice
 * that people never see.
 */
export function formatModePrompt(prompt: string, mode: AgentMode): string {
  return `<user_input mode="${mode}">${prompt}</user_input>\n<mode_notice>${MODE_INSTRUCTIONS[mode]}</mode_notice>`
}

/** The message as the model reads it: without the tags, with their content and the mode notices. */
export function normalizeUserInput(input: string | undefined): string {
  let text = input?.trim() ?? ''
  for (const tag of ['user_input', 'user_command']) {
    const untagged = xmlTagsRemoval(text, tag)
    text = (untagged === text ? text.replaceAll(openingTag(tag), '') : untagged).trim()
  }
  return text
}

/** The message as a person wrote it. */
export function formatDisplayUserInput(input: string | undefined): string {
  const text = stripModeNotices(normalizeUserInput(input))
  const slash = parseUserCommandEnvelope(input)?.slash
  if (!slash) return text
  if (slash.toLowerCase() !== 'squad') return joinCommand(slash, text)

  const hasPrefix = text.slice(0, SQUAD_TASK_PREFIX.length).toLowerCase() === SQUAD_TASK_PREFIX
  return joinCommand('squad', hasPrefix ? text.slice(SQUAD_TASK_PREFIX.length).trim() : text)
}

/** Reads which slash command a message came from. */
export function parseUserCommandEnvelope(input: string | undefined): UserCommand | undefined {
  const element = extractFullTagContent(input ?? '', 'user_command')
  const slash = element && readAttribute(element.attributes, 'slash')
  return slash ? { slash, content: element.content.trim() } : undefined
}

/** Removes the elements of a name together with their content. Tags with attributes do not count, nor do open ends. */
export function removeTagElements(input: string, tag: string): string {
  const opening = `<${tag}>`
  const closing = `</${tag}>`
  let kept = ''
  let position = 0
  while (true) {
    const start = input.indexOf(opening, position)
    const end = start < 0 ? -1 : input.indexOf(closing, start + opening.length)
    if (end < 0) return kept + input.slice(position)
    kept += input.slice(position, start)
    position = end + closing.length
  }
}

function stripModeNotices(text: string): string {
  return removeTagElements(text, 'mode_notice').trim()
}

function joinCommand(name: string, text: string): string {
  return text ? `/${name} ${text}` : `/${name}`
}

/** Removes the tags of every complete element of a name and keeps what stands between them. */
function xmlTagsRemoval(text: string, tag: string): string {
  const tags = [...text.matchAll(new RegExp(`${openingTag(tag).source}|</${tag}>`, 'g'))]
  let kept = ''
  let position = 0
  for (const { 0: found, index } of pairTags(tags).toSorted((a, b) => a.index - b.index)) {
    kept += text.slice(position, index)
    position = index + found.length
  }
  return kept + text.slice(position)
}

/** A tag without a partner is something that the user wrote, so the outer tags are paired first. */
function pairTags(tags: RegExpExecArray[]): RegExpExecArray[] {
  const closings = tags.filter(isClosing).length
  const fromTheEnd = closings > tags.length - closings
  const waiting: RegExpExecArray[] = []
  const pairs: RegExpExecArray[] = []
  for (const tag of fromTheEnd ? tags.toReversed() : tags) {
    if (isClosing(tag) === fromTheEnd) {
      waiting.push(tag)
      continue
    }
    const partner = waiting.shift()
    if (partner) pairs.push(partner, tag)
  }
  return pairs
}

function isClosing(tag: RegExpExecArray): boolean {
  return tag[0].startsWith('</')
}

function extractFullTagContent(text: string, tag: string): { attributes: string; content: string } | undefined {
  const opening = openingTag(tag).exec(text)
  if (!opening) return undefined
  const start = opening.index + opening[0].length
  const end = text.indexOf(`</${tag}>`, start)
  return end < 0 ? undefined : { attributes: opening[1] ?? '', content: text.slice(start, end) }
}

function readAttribute(attributes: string, name: string): string | undefined {
  return new RegExp(`(?:^|\\s)${name}="([^"]*)"`).exec(attributes)?.[1]
}

function openingTag(tag: string): RegExp {
  return new RegExp(`<${tag}(?=[\\s>])([^<>]*)>`, 'g')
}
