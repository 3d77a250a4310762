/*
 * Turns a wish in plain words into the tasks of an automation by asking a model and checking its
 * answer. Both entry points build the same prompt and share the reading of tasks, but differ in
 * how strictly they take the answer: a first draft may also be a list of questions, a rewrite is
 * only tasks. Nothing is half accepted, since any fault throws an AutomationAuthoringError whose
 * code tells its kind.
 */
import { formatError, isRecord, WORKFLOW_STEP_KINDS } from '@loomdesk/engine-shared'
import { AutomationTask } from '@loomdesk/ipc/areas/scheduler'
import { type AskModel, LANGUAGE_NAMES } from './describeSchedule.ts'
import { sliceJsonObject } from './modelAnswer.ts'
import { ModelFailure } from './modelFailure.ts'

/**
 * An optional part that is missing or empty leaves its line out of the prompt.
 */
interface AuthoringRequest {
  /** What the person wants, in their words. */
  wish: string
  /** The language in which the model writes. */
  locale: 'en' | 'es'
  workspaceRoot?: string | undefined
  /** When it runs, as the person wrote it. */
  scheduleText?: string | undefined
  /** The tasks that are to be written anew. */
  currentTasks?: readonly AutomationTask[] | undefined
  /** The answers to what the model has asked before. */
  answers?: readonly { question: string; answer: string }[] | undefined
}

/**
 * Whoever gets this tells the forms apart by status. Neither list is ever empty, because the
 * parser throws instead.
 */
type AuthoringResult =
  | { status: 'needs-answers'; questions: string[] }
  | { status: 'authored'; name: string; description: string; tasks: AutomationTask[] }

/**
 * Bad tasks are "invalid-tasks" only when rewriting; in a first draft they make the whole answer
 * an "unreadable-response". A blank wish has that code, too, although no model was asked.
 */
type Fault = 'unreadable-response' | 'invalid-tasks' | 'model-unavailable'

class AutomationAuthoringError extends ModelFailure<Fault> {
  override readonly name = 'AutomationAuthoringError'
}

const kinds = WORKFLOW_STEP_KINDS.map((kind) => `"${kind}"`).join(', ')

/**
 * The field names and the two statuses here are the ones that parseAutomationAuthoringAnswer
 * reads, so change both together. A test keeps the words "cron" and "workflow" out of this text.
 */
const AUTOMATION_AUTHORING_SYSTEM_PROMPT = `You write the tasks of an automation: work that an agent does by itself, again and again, while nobody watches. You get one sentence from the person who wants it. Answer with one JSON object and nothing else, in one of two forms:

{"status": "needs-answers", "questions": ["..."]}
{"status": "authored", "name": "...", "description": "...", "tasks": [{"id": "step-1", "kind": "inspect", "objective": "...", "maxIterations": 20}]}

ASK BEFORE YOU INVENT. When you need something to understand the request and it is not there, ask for it, and never fill the gap with a guess: what you invent would run by itself from then on, with nobody there to notice.

OBJECTIVES ARE WRITTEN IN WORDS. An objective says what has to be true at the end, never which command to type: a command ties the task to one way of doing it, and the person could no longer edit it.

ONE TASK = ONE OBJECTIVE. What can fail by itself is a task of its own. Use as few tasks as the request needs, in the order in which they are done.

Each task has an id of its own, one of the kinds ${kinds}, and maxIterations from 1 to 100, which is how many steps its agent may take. "inspect" looks, "implement" changes something, "review" checks what was changed, "summarize" reports, and "delegate" hands a part to further agents.`

/** Has a model turn a wish into tasks, or into questions to the person. Nothing is stored. */
export async function authorAutomationTasks(
  request: AuthoringRequest,
  { ask }: { ask: AskModel },
): Promise<AuthoringResult> {
  return parseAutomationAuthoringAnswer(await askForTasks(request, ask, 'write'))
}

/** Has a model write the tasks of an automation anew. The person corrects them before anything is stored. */
export async function reprocessTasks(
  request: Omit<AuthoringRequest, 'answers'>,
  { ask }: { ask: AskModel },
): Promise<AutomationTask[]> {
  const answer = await askForTasks(request, ask, 'rewrite')
  // Words before the first brace are skipped, and sliceJsonObject finds where the object ends, so
  // words after it do no harm either.
  const start = answer.indexOf('{')
  if (start === -1) throw unreadable('The model answer contains no JSON object.')
  const text = sliceJsonObject(answer, start)
  if (text === undefined) throw unreadable('The model answer starts a JSON object it never closes.')
  const said = parseOr(text, (cause) => unreadable('The model answer is not valid JSON.', cause))
  return readTasks(
    isRecord(said) && said.tasks,
    'The model answered without any task to replace the current ones.',
    invalidTasks,
  )
}

/**
 * The message is built before the model is asked, so a blank wish costs no request. That error is
 * thrown at once and not as a rejected promise; both callers are async, which turns it into a
 * rejection for theirs.
 */
function askForTasks(request: AuthoringRequest, ask: AskModel, work: 'write' | 'rewrite'): Promise<string> {
  const userPrompt = buildAutomationAuthoringMessage(request)
  // Only a failure of the model itself lands here. Faults in its answer are found later and keep
  // their own codes.
  return ask({ systemPrompt: AUTOMATION_AUTHORING_SYSTEM_PROMPT, userPrompt }).catch((error: unknown) => {
    const message = `No model answered the request to ${work} the tasks.`
    throw new AutomationAuthoringError('model-unavailable', `${message} ${formatError(error)}`, error)
  })
}

function buildAutomationAuthoringMessage({
  wish,
  locale,
  workspaceRoot,
  scheduleText,
  currentTasks = [],
  answers = [],
}: AuthoringRequest): string {
  const text = wish.trim()
  if (text === '') {
    throw unreadable('There is no request to turn into tasks.')
  }
  return [
    `Request: ${text}`,
    ...(workspaceRoot ? [`Working folder: ${workspaceRoot}`] : []),
    ...(scheduleText ? [`Runs: ${scheduleText}`] : []),
    ...(currentTasks.length > 0
      ? ['Tasks that exist today, to rewrite instead of starting from scratch:', JSON.stringify(currentTasks)]
      : []),
    ...answers.flatMap(({ question, answer }) => [`You asked: ${question}`, `They answered: ${answer}`]),
    `Write name, description, objectives and questions in ${LANGUAGE_NAMES[locale]}.`,
  ].join('\n')
}

/** Takes nothing but the object, or one in a fenced block: of an answer with more words, nobody knows what it means. */
export function parseAutomationAuthoringAnswer(answer: string): AuthoringResult {
  // Strips one fence at each end, with or without the tag, so "```json {…} ```" leaves "{…}".
  // Words outside the object stay and make the parsing fail.
  const text = answer
    .trim()
    .replace(/^```(?:json)?\s*/i, '')
    .replace(/```$/, '')
    .trim()
  const said = parseOr(text, (cause) =>
    unreadable('The model answer was not the JSON object that was asked for.', cause),
  )
  if (!isRecord(said)) throw unreadable('The model answer was not a JSON object.')
  // Gives back trimmed text, and names the field in the error when the value is blank or not text.
  const readText = (value: unknown, field: string) => {
    if (typeof value === 'string' && value.trim() !== '') return value.trim()
    throw unreadable(`The model answer has no usable "${field}".`)
  }

  const status = readText(said.status, 'status')
  if (status === 'needs-answers') {
    // A value that is no list counts as no questions. One blank entry refuses the whole answer: ["
    // "] fails at "questions[0]".
    const asked: unknown[] = Array.isArray(said.questions) ? said.questions : []
    const questions = asked.map((question, index) => readText(question, `questions[${index}]`))
    if (questions.length === 0) throw unreadable('The model asked for answers without asking anything.')
    return { status, questions }
  }
  if (status !== 'authored') throw unreadable(`The model answered with an unknown status "${status}".`)
  // Tasks are read before name and description, so an answer that lacks all three is reported for
  // its tasks.
  const tasks = readTasks(said.tasks, 'The model said it wrote the automation but sent no tasks.', unreadable)
  const [name, description] = [readText(said.name, 'name'), readText(said.description, 'description')]
  return { status, name, description, tasks }
}

function unreadable(detail: string, cause?: unknown): AutomationAuthoringError {
  return new AutomationAuthoringError('unreadable-response', detail, cause)
}

function invalidTasks(detail: string): AutomationAuthoringError {
  return new AutomationAuthoringError('invalid-tasks', detail)
}

/**
 * The caller passes a function, so each place gives its own message and the parser's error is kept
 * as the cause.
 */
function parseOr(text: string, fail: (cause: unknown) => Error): unknown {
  try {
    return JSON.parse(text)
  } catch (error) {
    throw fail(error)
  }
}

/**
 * Takes all tasks or none: the first bad one throws, with its place counted from one and only its
 * first issue. The caller chooses through fail which code the error has.
 */
function readTasks(tasks: unknown, missing: string, fail: (detail: string) => Error): AutomationTask[] {
  if (!Array.isArray(tasks) || tasks.length === 0) throw fail(missing)
  return tasks.map((task, index) => {
    const { data, error } = AutomationTask.safeParse(task)
    if (data) return data
    throw fail(`Task ${index + 1} is not a usable task: ${error.issues[0]?.message ?? 'invalid'}`)
  })
}
