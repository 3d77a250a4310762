import type { ProviderMessage } from '@loomdesk/engine-shared/browser'
import { useMemo } from 'react'
import { groupTimelineActivity } from './activity.ts'
import { ChatEventRow, type RowHandlers } from './ChatEventRow.tsx'
import type { Caller } from './SubagentRow.tsx'
import { normalizeTranscript } from './transcript.ts'

export interface TranscriptProps {
  caller: Caller
  messages: readonly ProviderMessage[]
  /** Its last message may still be written. */
  isLive: boolean
}

/** A conversation to be read, in which nobody can answer. */
export function Transcript({ caller, messages, isLive }: TranscriptProps) {
  const rows = useMemo(() => {
    const options = isLive ? { activeSourceIndex: messages.length - 1 } : {}
    return groupTimelineActivity(normalizeTranscript(messages, options).rows, isLive)
  }, [messages, isLive])
  const { sessionId, taskId } = caller
  const handlers = useMemo(() => ({ ...readerHandlers, caller: { sessionId, taskId } }), [sessionId, taskId])
  return rows.map((row) => <ChatEventRow key={row.id} event={row} handlers={handlers} />)
}

/** No stored message asks for any of these. */
const refuse = () => Promise.reject(new Error('This conversation can only be read.'))
const readerHandlers: RowHandlers = {
  onPrune: refuse,
  onRetry: refuse,
  onResolveApproval: refuse,
  onResolveQuestion: refuse,
}
