import type { EventEnvelope } from '@loomdesk/ipc'

type NoticeKind = 'approval' | 'completion' | 'error' | 'waiting'

/** What a person without a window has to hear of. */
export interface SessionNotice {
  kind: NoticeKind
  sessionId: string
  /** Names the request, which may be announced more than once. */
  id?: string
}

export function sessionNoticeOf({ kind, sessionId, payload }: EventEnvelope): SessionNotice | undefined {
  if (!sessionId) return undefined
  if (kind === 'approval-requested') return { kind: 'approval', sessionId, id: payload.approvalId }
  if (kind === 'question-asked') return { kind: 'waiting', sessionId, id: payload.questionId }
  if (kind !== 'session-state' || payload.previous !== 'running') return undefined
  if (payload.state === 'error') return { kind: 'error', sessionId }
  return payload.state === 'idle' || payload.state === 'completed' ? { kind: 'completion', sessionId } : undefined
}

/** The texts of the notices. They say nothing of what the session is about: others may see the screen. */
export const noticeTexts: Record<'en' | 'es', Record<NoticeKind, { title: string; body: string }>> = {
  en: {
    approval: { title: 'Approval required', body: 'A session is waiting for your approval.' },
    completion: { title: 'Session completed', body: 'The session finished.' },
    error: { title: 'Session failed', body: 'The session failed (agent_error).' },
    waiting: { title: 'Session still waiting', body: 'A session has been waiting for a response.' },
  },
  es: {
    approval: { title: 'Se necesita tu aprobación', body: 'Una sesión espera tu aprobación.' },
    completion: { title: 'Sesión terminada', body: 'La sesión ha terminado.' },
    error: { title: 'La sesión ha fallado', body: 'La sesión ha fallado (agent_error).' },
    waiting: { title: 'Una sesión sigue esperando', body: 'Una sesión espera una respuesta.' },
  },
}
