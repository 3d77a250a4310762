/*
 * Describes to the person what the session tools of an agent are doing. Each entry matches tool
 * names by a pattern and gives the text keys for the running action, the question for permission
 * and the finished work. The functions below turn the tool's input into a target, which fills
 * `{{target}}`, and into lines of detail. Inputs come untyped, so each field is checked before
 * use.
 */
import { isRecord } from '@loomdesk/engine-shared/browser'
import { MessagesSquare } from 'lucide-react'
import { contribute } from '../../contributions/index.ts'
import { i18n } from '../../i18n/index.ts'

contribute('sessionTools', {
  tools: {
    newSession: {
      names: /^session_create$/,
      icon: MessagesSquare,
      action: 'sessionTools.create',
      question: 'sessionTools.askCreate',
      target: describeNewSession,
      details: describeOrder,
      done: 'sessionTools.created',
    },
    sessionPrompt: {
      names: /^session_(?:prompt|send_message)$/,
      icon: MessagesSquare,
      action: 'sessionTools.write',
      // Both tools share one entry but ask differently: one gives the other session work, the
      // other leaves a message.
      question: (tool) => (tool === 'session_prompt' ? 'sessionTools.askPrompt' : 'sessionTools.askSend'),
      target: findSessionName,
      // Undefined rather than an empty line when the input has no text.
      details: ({ text }) => (typeof text === 'string' ? [text] : undefined),
      done: 'sessionTools.written',
    },
    sessionLook: {
      names: /^session_(?:list|get|read_messages)$/,
      icon: MessagesSquare,
      action: 'sessionTools.look',
      // The question for reading names its target, so it is asked only if the input names a
      // session.
      question: (_, input) => (findSessionName(input) === undefined ? 'sessionTools.askList' : 'sessionTools.askRead'),
      target: findSessionName,
      details: describeLook,
      done: 'sessionTools.looked',
    },
  },
})

/** Where it starts, and with what: "greeter: write the tests". */
function describeNewSession(input: unknown): string | undefined {
  if (!isRecord(input) || typeof input.projectPath !== 'string') return undefined
  // Splits at both kinds of slash and takes the last part that is not empty: "/work/greeter/"
  // gives "greeter". A path of slashes alone has no such part and is shown whole.
  const folder = input.projectPath.split(/[\\/]/).findLast((part) => part !== '') ?? input.projectPath
  // The title wins over the prompt, and an empty title counts as none.
  const task = [input.title, input.initialPrompt].find(
    (text): text is string => typeof text === 'string' && text !== '',
  )
  // A prompt can run over many lines; only its first one fits a heading.
  return task === undefined ? folder : `${folder}: ${task.split('\n', 1)[0]}`
}

/** All of the task, and how the session works on it. */
function describeOrder(input: Readonly<Record<string, unknown>>): string[] {
  const { initialPrompt, projectPath, modelId, createWorktree, baseBranch } = input
  // The order is the order on screen: task, place, model. Missing fields drop out without leaving
  // gaps.
  const texts = [initialPrompt, projectPath, modelId].filter((text) => typeof text === 'string')
  // A base branch is mentioned only together with a worktree.
  if (createWorktree !== true) return texts
  const isNamed = typeof baseBranch === 'string'
  return [...texts, isNamed ? i18n.t('sessionTools.copyOf', { branch: baseBranch }) : i18n.t('sessionTools.copy')]
}

/** Ids say nothing to a person. */
function describeLook({ folder, allProjects, projectId }: Readonly<Record<string, unknown>>): string[] {
  // A named folder is enough and hides the more general line about other projects.
  if (typeof folder === 'string') return [folder]
  return allProjects === true || typeof projectId === 'string' ? [i18n.t('sessionTools.otherProjects')] : []
}

function findSessionName(input: unknown): string | undefined {
  return isRecord(input) && typeof input.session === 'string' ? input.session : undefined
}
