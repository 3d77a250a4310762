/*
 * Shows the composer in the gallery in five states, from an empty draft to a first run without a
 * model provider. `Example` keeps the settings in its own state, so the controls react as they do
 * in the app, while models and usage come from fixed answers. Text and images don't pass through
 * props: they are written to the draft store on import, and the example finds them by its draft
 * id.
 */
import type { ModelOption } from '@loomdesk/ipc/areas/provider'
import type { UsageOverview } from '@loomdesk/ipc/areas/usage'
import { useState } from 'react'
import type { Gallery } from '../../gallery/gallery.ts'
import { updateDraft } from '../sessions/sessionDrafts.ts'
import type { ComposerSettings } from '../sessions/turnSettings.ts'
import { Composer, type ComposerProps } from './Composer.tsx'

const work = { providerId: 'work', providerName: 'Work account', alias: 'WORK' }
/**
 * The models differ in what they offer: the first has effort levels and a fast mode, the others
 * have neither, so switching between them shows how the settings adapt.
 */
const models: ModelOption[] = [
  {
    ...work,
    modelId: 'atlas-5',
    label: 'Atlas 5',
    contextWindow: 200_000,
    reasoning: { effortLevels: ['low', 'medium', 'high', 'max'], canDisableThinking: true },
    hasFastMode: true,
  },
  { ...work, modelId: 'atlas-5-mini', label: 'Atlas 5 mini' },
  { providerId: 'local', providerName: 'This machine', alias: 'LOC', modelId: 'quill-30b', label: 'Quill 30B' },
]

/**
 * Encoded because the colours contain `#`, which would otherwise end the data of the URL and start
 * a fragment.
 */
const picture = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 8 8"><path fill="#8ab0ea" d="M0 0h8v8H0z"/><path fill="#2a5ca8" d="m0 8 4-5 4 5z"/></svg>',
)}`

// Runs on import, before anything renders. The id has to be the `draftId` of the example with the
// long text.
updateDraft('gallery-long', {
  text:
    'The login page sends people back to the start page instead of where they came from.\n\nReproduce it with a test first. ' +
    'The redirect is built in src/auth/redirect.ts, and the cookie that remembers the address is set before the check of the origin, which may be the reason.',
  images: [picture, picture],
})

/**
 * 800 of 1000 requests make the 80 percent given twice below. The account is the `accountId` that
 * the examples use.
 */
const overview: UsageOverview = {
  metricsEnabled: false,
  month: '2027-01',
  providers: [],
  models: [],
  limits: [
    {
      scope: 'engine',
      provider: 'atlas',
      account: 'work',
      capturedAt: '2027-01-01T12:00:00Z',
      windows: [{ id: 'requests', unit: 'requests', limit: 1000, used: 800, usedPercent: 80 }],
    },
  ],
  maxUsedPercent: 80,
}

/**
 * The props are spread last, so an example can replace any default, such as the placeholder or the
 * error.
 */
function Example(props: Partial<ComposerProps> & { draftId: string }) {
  // The type leaves out `error` and each key that starts with `set`, which are added when
  // rendering. What remains is plain data. The spend limit and the context window are absent until
  // they are chosen.
  const [settings, change] = useState<Omit<ComposerSettings, 'error' | `set${string}`>>({
    sessionId: props.draftId,
    accountId: 'work',
    ultraMode: false,
    spentUsd: 0.42,
    mode: 'ask',
    providerId: 'work',
    modelId: 'atlas-5',
    effort: { thinking: true, reasoningEffort: 'high' },
    fastMode: true,
  })
  return (
    <div className="max-w-180">
      <Composer
        workspace={{ sessionId: props.draftId }}
        placeholder="Ask for changes, or what comes next"
        settings={{
          ...settings,
          error: null,
          setMode: (mode) => change({ ...settings, mode }),
          // Both ids change in one step, since a model is identified together with its provider.
          setModel: (providerId, modelId) => change({ ...settings, providerId, modelId }),
          setEffort: (effort) => change({ ...settings, effort }),
          setFastMode: (fastMode) => change({ ...settings, fastMode }),
          setSpendLimit: (spendLimitUsd) => change({ ...settings, spendLimitUsd }),
          setContextWindow: (contextWindow) => change({ ...settings, contextWindow }),
          setUltraMode: (ultraMode) => change({ ...settings, ultraMode }),
        }}
        onSubmit={() => {}}
        error={null}
        {...props}
      />
    </div>
  )
}

/**
 * Each example has a draft id of its own, as examples with the same id would share their text.
 */
export default {
  title: 'Composer',
  answers: { 'provider:allModelOptions': models, 'usage:overview': overview, 'session:readTurns': [] },
  examples: {
    Empty: <Example draftId="gallery-empty" />,
    'Long text with images': <Example draftId="gallery-long" />,
    'While a turn runs': (
      <Example draftId="gallery-busy" onStop={() => {}} placeholder="Add something while the agent works" />
    ),
    'After a failure': (
      <Example draftId="gallery-error" error="The message was not sent: the connection was refused." />
    ),
    'First run': (
      <Example
        draftId="gallery-first-run"
        isTall
        missingStep={{
          label: 'Add a model provider',
          reason: 'Agents need a model: from a service with your key or plan, or from this machine.',
          run: () => {},
        }}
      />
    ),
  },
} satisfies Gallery
