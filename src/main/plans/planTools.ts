/*
 * Gives an agent one tool to read the plan of its conversation and one to change it. Both look up
 * the root session first, so agents that work for it reach the same plan, and then ask the views
 * for its key, which may be that of a shared plan. Changes go through `store.update`, which turns
 * the operations into edits of the latest items under the file's lock, and are announced
 * afterwards. Answers leave pictures out of the data and shrink once the rendered text exceeds
 * `LONGEST_SHORT_PLAN`.
 */
import type { SessionToolFamily } from '@loomdesk/engine-core/tool-index'
import { buildInitialUserContent, type ContentBlock, createTool, findRootSession } from '@loomdesk/engine-shared'
import {
  PlanItemContentSchema,
  type PlanItem,
  type PlanRevision,
  PlanStatusSchema,
  type PlanState,
} from '@loomdesk/ipc/areas/plan'
import { z } from 'zod'
import type { PlanOperation, RejectedPins } from './applyPlanEdits.ts'
import type { PlanStore } from './planStore.ts'
import type { PlanViews } from './planViews.ts'
import type { SharedPlan } from './sharedPlans.ts'
import { LONGEST_SHORT_PLAN, renderPlanForModel, renderRejectedPins } from './renderPlan.ts'

/**
 * Taken from the item's own schema, so its limits hold here too. `partial` makes them optional,
 * because an update names only what it changes.
 */
const { title, type, parentId, order, ownedPaths, eligibleAgents } = PlanItemContentSchema.partial().shape
const text = z.string().optional()
const texts = z.array(z.string()).optional()

const GetInput = z.object({
  view: z
    .enum(['current', 'history'])
    .default('current')
    .describe('"history" answers what has changed in it, the newest first.'),
})
/**
 * Checks the shape of the operations alone. Whether an id exists or a new item has its title,
 * status and type depends on the plan, and is decided when the store applies the edits. Removing
 * is no choice of `op`, and parsing drops keys that are not listed, such as `unpin`.
 */
const UpdateInput = z.object({
  operations: z
    .array(
      z.object({
        op: z.enum(['add', 'update']).optional().describe('Without it, a known id is updated and a new one added.'),
        id: z.string().trim().min(1).describe('A short id that you choose, such as "login-form".'),
        title: title.describe('One line. Needed for a new item, as are status and type.'),
        status: PlanStatusSchema.optional().describe('"dropped" abandons an item, which stays in the plan.'),
        type: type.describe('A milestone is a heading between tasks.'),
        parentId: parentId.describe('The item that it is a part of.'),
        note: text.describe('Progress, or what whoever works on it has to know.'),
        order: order.describe('Its place among its siblings.'),
        doneWhen: text.describe('How to tell that it is done.'),
        agent: text.describe('The agent profile that is to work on it.'),
        model: text,
        effort: text,
        dependsOn: texts.describe('The ids of the items that have to be done first.'),
        attachments: texts.describe('Files in the project that whoever works on it has to read.'),
        ownedPaths: ownedPaths.describe('Files and folders that it is expected to change.'),
        eligibleAgents: eligibleAgents.describe('Agent profiles that could work on it.'),
      }),
    )
    .min(1),
  reason: text.describe('Why the plan changes, in a few words.'),
})

/**
 * `views` must read from this same `store`: `plan_update` writes here, while `plan_get` and the
 * announcements read through the views.
 */
interface Needs {
  store: PlanStore
  views: PlanViews
  /** Fails unless this account may change the plan now. */
  requireReservation(plan: SharedPlan): Promise<void>
  /** Throws for what the session's agent may not write. Nothing has changed by then. */
  checkEdits?: ((sessionId: string, edits: readonly PlanOperation[]) => void) | undefined
}

/** The tools with which an agent and all that work for it keep the plan of their conversation. */
export function createPlanTools({ store, views, requireReservation, checkEdits }: Needs): SessionToolFamily {
  return {
    identity: 'plan',
    category: 'collaboration',
    isAlwaysLoaded: true,
    tools: [
      createTool({
        name: 'plan_get',
        description:
          'Read the plan of this conversation, which you share with the user. It outlives your memory of the conversation.',
        inputSchema: GetInput,
        declaration: { owner: 'application', effects: ['read'], targets: () => [], asks: 'itself', parallel: true },
        maxRetries: 0,
        async execute({ view }, context) {
          const sessionId = findRootSession(context.sessionId)
          // The store may answer with its cached list, oldest first. Mapping makes a new array, so
          // turning the order round does not touch the cache.
          if (view === 'history') {
            const key = views.getKey(sessionId)
            return {
              sessionId: key,
              revisions: store
                .getRevisions(key)
                .map((revision) => describeRevision(revision))
                .toReversed(),
            }
          }
          // The views add the auto state, assignments and background notices to the stored plan,
          // and the data of a short plan carries them along.
          const summary = views.read(sessionId)
          const answer = describePlan(summary)
          // Only an explicit true counts, so a context without metadata gets no pictures.
          if (context.metadata?.modelSupportsImages !== true) return answer
          const pictures = await showPictures(summary.items)
          // Pictures need content blocks, so the answer goes in front of them as JSON text.
          // Without pictures it stays a plain object.
          return pictures.length > 0 ? [{ type: 'text', text: JSON.stringify(answer) }, ...pictures] : answer
        },
      }),
      createTool({
        name: 'plan_update',
        description:
          'Keep the plan of this conversation, which the user sees and edits as well. Plan work of several steps here, set an item to "in_progress" when you begin it, and to "done" as soon as it is. All operations are made, or none.',
        inputSchema: UpdateInput,
        declaration: { owner: 'application', effects: [], asks: 'itself' },
        maxRetries: 0,
        async execute({ operations, reason }, { sessionId, iteration }) {
          const chatId = findRootSession(sessionId)
          const key = views.getKey(chatId)
          const shared = views.getSharedPlan(chatId)
          // A session with a plan of its own gets undefined here and needs no reservation. For a
          // shared plan, a failure ends the call before the store is touched.
          if (shared) await requireReservation(shared)
          // The store calls this under the file's lock with the latest items, so a missing `op` is
          // settled by what the plan holds then, not by what the agent last read.
          const toEdits = (items: readonly PlanItem[]) => {
            const known = new Set(items.map(({ id }) => id))
            const edits = operations.map((operation): PlanOperation => {
              const op = operation.op ?? (known.has(operation.id) ? 'update' : 'add')
              // Later operations of the same call see this id as known. In an empty plan, two
              // operations on "login-form" without `op` become an addition and then an update.
              known.add(operation.id)
              // Only additions carry the iteration, so a later update brings no new value for it.
              return { ...operation, op, ...(op === 'add' && { createdAtRun: iteration }) }
            })
            // Runs before the edits are applied. When it throws, the update is rejected and no
            // revision is written.
            checkEdits?.(chatId, edits)
            return edits
          }
          const { summary, rejectedPins } = await store.update(key, toEdits, reason)
          // Reached only after a successful update. Within a second of the last report this just
          // sets a timer, or relies on the one already set, so the answer does not wait.
          views.announceSoon(chatId)
          return describeUpdate(summary, rejectedPins)
        },
      }),
    ],
  }
}

/** Leaves out the items of the revision, which would be too much to read for a whole history. */
function describeRevision({ revision, timestamp, source, reason, changes }: PlanRevision) {
  return { revision, at: new Date(timestamp).toISOString(), source, reason, changes }
}

/** A short plan comes as data and as text, a large one as text alone. */
function describePlan(summary: PlanState) {
  const text = renderPlanForModel(summary)
  // A text of exactly the limit still counts as short, as it does in `describeUpdate`.
  return text.length > LONGEST_SHORT_PLAN ? { text } : { summary: omitPictures(summary), text }
}

/** The agent knows what it has just written, and reads a large plan when it wants to. */
function describeUpdate(summary: PlanState, rejectedPins: readonly RejectedPins[]) {
  const plan = renderPlanForModel(summary)
  const isShort = plan.length <= LONGEST_SHORT_PLAN
  const { currentRevision, items } = summary
  // For a large plan the answer's `items` are empty although the plan is not, so this sentence
  // gives the real count.
  const text = isShort ? plan : `The plan is saved (revision ${currentRevision}, ${items.length} items).`
  // Rejected pins do not fail the update, so this remark is added to short and large plans alike
  // to tell the agent which fields kept their values.
  const remark = renderRejectedPins(rejectedPins)
  return {
    summary: isShort ? omitPictures(summary) : { ...summary, items: [] },
    text: remark ? `${text}\n\n${remark}` : text,
  }
}

/** Leaves out the pictures, which as text would fill the conversation and tell a model nothing. */
function omitPictures<Plan extends { items: PlanItem[] }>(plan: Plan): Plan {
  // Copies the items instead of clearing them in place, because `plan_get` takes the pictures from
  // the same summary afterwards. JSON leaves out the undefined `images`.
  return { ...plan, items: plan.items.map((item) => ({ ...item, images: undefined })) }
}

/** The pictures of the items that are neither done nor dropped. */
async function showPictures(items: readonly PlanItem[]): Promise<ContentBlock[]> {
  const shown = items.filter(({ status, images }) => images?.length && status !== 'done' && status !== 'dropped')
  // Each item gets a heading with its id, so the model can tell whose pictures follow.
  const contents = shown.map(({ id, images }) => buildInitialUserContent(`Pictures of the item "${id}":`, images))
  // `Promise.all` keeps the order of the items, and a single failure fails the whole call. A
  // result that is a plain string has no blocks and is left out, heading included.
  return (await Promise.all(contents)).flatMap((content) => (typeof content === 'string' ? [] : content))
}
