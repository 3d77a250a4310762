/*
 * Defines what a session's account looks like and checks values against it. The zod schema is the
 * one source: the types, the list of section names and the checks all come from it, so a new
 * section is added in Sections and reaches the rest from there. New records start from
 * createContinuityRecord, and unknown values become records through normalizeContinuityRecord.
 */
import { assertSafeSessionId } from '@loomdesk/engine-shared'
import { z } from 'zod'

/**
 * Any other version is refused, not converted, so raising this number makes records already
 * written unreadable.
 */
const FORMAT_VERSION = 1
const MAX_TEXT = 32_000

export class SessionContinuityError extends Error {
  override readonly name = 'SessionContinuityError'
}

/**
 * Empty text passes, as a section may have nothing to tell. A NUL character is refused with the
 * same message as a text that is too long.
 */
const boundedText = (label: string) =>
  z
    .string(`${label} must be a string.`)
    .max(MAX_TEXT, `${label} is invalid or oversized.`)
    .refine((text) => !text.includes('\0'), `${label} is invalid or oversized.`)

/**
 * Unlike a section, a timestamp that is present may not be empty.
 */
const timestamp = (name: string) =>
  boundedText(`timestamps.${name}`).min(1, `timestamps.${name} is invalid or oversized.`)

const count = (label: string) =>
  z.int(`${label} must be a safe non-negative integer.`).min(0, `${label} must be a safe non-negative integer.`)

const Sections = z.object(
  {
    objectiveDecisions: boundedText('objectiveDecisions'),
    currentState: boundedText('currentState'),
    fileChanges: boundedText('fileChanges'),
    errorsCorrections: boundedText('errorsCorrections'),
    restrictions: boundedText('restrictions'),
    planTasks: boundedText('planTasks'),
    nextSteps: boundedText('nextSteps'),
  },
  'Session continuity sections are required.',
)
export type ContinuitySections = z.infer<typeof Sections>
export type ContinuitySection = keyof ContinuitySections

/**
 * The order of the fields in Sections is the order in which the sections appear in the continuity
 * message.
 */
export const CONTINUITY_SECTIONS = Object.keys(Sections.shape) as ContinuitySection[]

/** What a session has come to, told in a few sections, up to one of its messages. Unknown fields are dropped. */
const ContinuityRecord = z.object(
  {
    version: z.literal(FORMAT_VERSION, {
      error: ({ input }) => `Unsupported SessionContinuity version: ${String(input)}.`,
    }),
    sessionId: z.string().transform((id) => assertSafeSessionId(id)),
    coveredMessageId: boundedText('coveredMessageId').nullable(),
    revision: count('revision'),
    sections: Sections,
    state: z.enum(['active', 'archived'], 'state must be active or archived.'),
    /** Of the sections. */
    tokenEstimate: count('tokenEstimate'),
    /** As ISO 8601. */
    timestamps: z.object(
      {
        createdAt: timestamp('createdAt'),
        updatedAt: timestamp('updatedAt'),
        extractedAt: timestamp('extractedAt').optional(),
        staleAt: timestamp('staleAt').optional(),
        archivedAt: timestamp('archivedAt').optional(),
      },
      'Session continuity timestamps are required.',
    ),
    /** "pending" while a model works on it. */
    extractionStatus: z.enum(['not_started', 'pending', 'complete', 'stale', 'failed'], 'Invalid extractionStatus.'),
  },
  'Session continuity record must be an object.',
)
export type ContinuityRecord = z.infer<typeof ContinuityRecord>

/**
 * Throws a SessionContinuityError with the message of the first problem alone; the full list is in
 * its cause. The result is a new object, without the unknown fields.
 */
export function normalizeContinuityRecord(value: unknown): ContinuityRecord {
  const { data, error } = ContinuityRecord.safeParse(value)
  if (data) return data
  throw new SessionContinuityError(error?.issues[0]?.message, { cause: error })
}

/**
 * Covers no message yet: coveredMessageId is null and each section is empty. The optional
 * timestamps are left out until there is something to record.
 */
export function createContinuityRecord(sessionId: string, now: string): ContinuityRecord {
  return {
    version: FORMAT_VERSION,
    sessionId,
    coveredMessageId: null,
    revision: 0,
    sections: Object.fromEntries(CONTINUITY_SECTIONS.map((name) => [name, ''])) as ContinuitySections,
    state: 'active',
    tokenEstimate: 0,
    timestamps: { createdAt: now, updatedAt: now },
    extractionStatus: 'not_started',
  }
}
