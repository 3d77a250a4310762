/*
 * Shows the dictation button and the failure line in each of their states, without a microphone or
 * provider. Every example has a draft id of its own, under which its state is put into the
 * dictation store beforehand; the components then read it as usual.
 */
import type { Gallery } from '../../gallery/gallery.ts'
import { type DictationState, dictationOf } from './dictation.ts'
import { DictationButton, DictationFailure } from './index.ts'

/**
 * Its presence matters, not its content: with it, a failure offers retry and discard.
 */
const speech = new Blob(['…'])

/**
 * Each key serves as example title and as draft id, so two equal keys would share one state.
 */
const states: Record<string, DictationState> = {
  'At rest': { status: 'idle' },
  Listening: { status: 'listening', since: performance.now() - 12_000 },
  'Writing down': { status: 'transcribing' },
  'The provider failed': { status: 'failed', code: 'service-error', speech },
  'The provider is of no use': { status: 'failed', code: 'unsupported-provider', speech },
  'Without a microphone': { status: 'failed', code: 'permission-denied' },
}

function Example({ name }: { name: string }) {
  return (
    <div className="max-w-180 rounded-dialog border border-border bg-surface">
      <DictationFailure draftId={name} />
      <div className="flex justify-end p-2">
        <DictationButton draftId={name} />
      </div>
    </div>
  )
}

// Runs when the module loads, before any example is drawn.
for (const [name, state] of Object.entries(states)) dictationOf(name).state.set(state)

/**
 * The answer for the provider id has to be set, since without one the failure line offers no
 * retry.
 */
export default {
  title: 'Dictation',
  answers: { 'config:get': ({ key }: { key: string }) => (key === 'dictation.providerId' ? 'mine' : null) },
  examples: Object.fromEntries(Object.keys(states).map((name) => [name, <Example key={name} name={name} />])),
} satisfies Gallery
