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
  plan: 'Plan mode: look into the task and plan it. You may read and search. Whatever would change something is refused until plan mode ends, about which the user decides.',
  act: 'Act mode: carry the task out. Some tool calls may wait for the approval of the user.',
  yolo: 'Yolo mode: carry the task out. Tools run without asking the user, so take care with what cannot be undone.',
}

const MODE_TAG = /^<user_input mode="([^"]*)">/
const COMMAND_TAG = /<user_command slash="([^"]+)">/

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
  const { prompt, notices } = openInputEnvelope(input)
  return (withoutCommandTags(prompt) + notices).trim()
}

/** The message as a person wrote it. */
export function formatDisplayUserInput(input: string | undefined): string {
  const { prompt, notices } = openInputEnvelope(input)
  const text = (withoutCommandTags(prompt) + removeTagElements(notices, 'mode_notice')).trim()
  const slash = parseUserCommandEnvelope(prompt)?.slash
  if (!slash) return text
  if (slash.toLowerCase() !== 'squad') return joinCommand(slash, text)

  const hasPrefix = text.slice(0, SQUAD_TASK_PREFIX.length).toLowerCase() === SQUAD_TASK_PREFIX
  return joinCommand('squad', hasPrefix ? text.slice(SQUAD_TASK_PREFIX.length).trim() : text)
}

/** Reads which slash command a message came from. */
export function parseUserCommandEnvelope(input = ''): UserCommand | undefined {
  const element = findElement(input, COMMAND_TAG, '</user_command>')
  return element && { slash: element.attribute, content: element.content.trim() }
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

/**
 * Takes a message out of the tags that mark its mode. Only the outermost ones are ours, and only notices behind them: a
 * person may well write about such tags.
 */
function openInputEnvelope(input = ''): { prompt: string; notices: string } {
  const text = input.trim()
  const element = findElement(text, MODE_TAG, '</user_input>')
  if (element) return { prompt: element.content, notices: element.after }
  // The end of the message may have been cut off.
  return { prompt: text.replace(MODE_TAG, ''), notices: '' }
}

function withoutCommandTags(prompt: string): string {
  const element = findElement(prompt, COMMAND_TAG, '</user_command>')
  if (element) return element.before + element.content + element.after
  // The end of the message may have been cut off. Elsewhere in it, a person writes about such a tag.
  return prompt.search(COMMAND_TAG) === 0 ? prompt.replace(COMMAND_TAG, '') : prompt
}

interface TagElement {
  before: string
  attribute: string
  content: string
  after: string
}

function findElement(text: string, openingTag: RegExp, closingTag: string): TagElement | undefined {
  const opening = openingTag.exec(text)
  if (!opening) return undefined
  const start = opening.index + opening[0].length
  const end = text.lastIndexOf(closingTag)
  if (end < start) return undefined
  return {
    before: text.slice(0, opening.index),
    attribute: opening[1] ?? '',
    content: text.slice(start, end),
    after: text.slice(end + closingTag.length),
  }
}

function joinCommand(name: string, text: string): string {
  return text ? `/${name} ${text}` : `/${name}`
}
