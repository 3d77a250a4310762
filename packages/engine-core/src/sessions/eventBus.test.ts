/*
 * Listeners write what they hear into one array, and comparing it whole checks both who was
 * reached and in which order. The bus runs them before `emit` returns, so nothing has to be
 * awaited.
 */
import type { CoreSessionEvent } from '@loomdesk/engine-shared'
import { expect, test } from 'vitest'
import { RuntimeHostEventBus } from './eventBus.ts'

const ended = (sessionId: string): CoreSessionEvent => ({
  type: 'ended',
  payload: { sessionId, reason: 'stopped', ts: 0 },
})

test('events reach the subscribers of their session in order, and who leaves or comes meanwhile changes the next ones', () => {
  const bus = new RuntimeHostEventBus()
  const heard: string[] = []
  const note = (name: string) => (event: CoreSessionEvent) => void heard.push(`${name}:${event.payload.sessionId}`)

  const leave = bus.subscribe((event) => {
    note('first')(event)
    leave()
    // The second call finds nothing left to remove and must not disturb the others.
    leave()
    // Joins during the first event, which still goes to the earlier list, so 'late' first hears
    // s2.
    bus.subscribe(note('late'))
  })
  bus.subscribe(note('filtered'), { sessionId: ' s1 ' })
  bus.subscribe(note('all'), { sessionId: ' ' })

  bus.emit(ended(' s1 '))
  expect(heard.splice(0)).toEqual(['first: s1 ', 'filtered: s1 ', 'all: s1 '])
  bus.emit(ended('s2'))
  expect(heard).toEqual(['all:s2', 'late:s2'])
  // 'first' has left and 'late' has come: filtered, all and late make 3.
  expect(bus.size).toBe(3)
})

test('an agent’s events come once more as text to whoever asks for that', () => {
  const bus = new RuntimeHostEventBus()
  const heard: string[] = []
  bus.subscribe(({ type }) => void heard.push(type))
  bus.subscribe(({ type }) => void heard.push(`asked: ${type}`), { agentChunks: true })
  bus.emit({ type: 'agent_event', payload: { sessionId: 's1', event: { type: 'message_added' } } })
  expect(heard).toEqual(['agent_event', 'asked: agent_event', 'asked: chunk'])
})
