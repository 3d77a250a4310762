/*
 * Shows the parts of the settings in the states a person can meet: filled, empty, refused and
 * failed. Each example renders a real component with the fixed data from the top, and whatever a
 * component asks for itself is answered by the table of answers. The ids of the providers connect
 * the two: the same component looks different because the answer for its id differs. Renaming an
 * id therefore means changing the answers and the notes as well.
 */
import type { ProviderCatalogEntry, ProviderSummary } from '@loomdesk/ipc/areas/provider'
import { useEffect, useRef, type ReactNode } from 'react'
import type { Gallery } from '../../gallery/gallery.ts'
import { Refusal } from '../../ipc/index.ts'
import { Switch } from '../ui/index.ts'
import { SettingRow } from '../ui/SettingRow.tsx'
import { SectionCard } from '../ui/SectionCard.tsx'
import { AccountFirst } from './AccountFirst.tsx'
import { GeneralSection } from './GeneralSection.tsx'
import { ProviderForm } from './ProviderForm.tsx'
import { ProviderList } from './ProviderList.tsx'
import { ProviderModelList } from './ProviderModelList.tsx'
import { ProviderPicker } from './ProviderPicker.tsx'
import { SettingsSidebar } from './SettingsSidebar.tsx'

/**
 * Signs in with a key, so the form for a new provider refuses to go on while that field is empty.
 */
const hosted: ProviderCatalogEntry = {
  id: 'anthropic',
  name: 'Anthropic',
  description: 'Claude models, from their maker',
  family: 'anthropic',
  authMode: 'api-key',
  defaultBaseUrl: 'https://api.anthropic.com',
}
/**
 * Differs from the hosted one in the fields named here; its way of signing in is taken over.
 */
const local: ProviderCatalogEntry = {
  ...hosted,
  id: 'ollama',
  name: 'Ollama',
  description: 'Models on this machine or another of yours',
  defaultBaseUrl: 'http://localhost:11434/v1',
}

/**
 * With a key already stored, the form can be submitted while its key field is empty. The examples
 * of a refused key and of a connection rely on that.
 */
const saved: ProviderSummary = {
  id: 'saved',
  type: 'anthropic',
  name: 'Anthropic',
  authMode: 'api-key',
  alias: 'anth1',
  baseUrl: hosted.defaultBaseUrl,
  hasApiKey: true,
}
/**
 * The answer about the sign-in says connected for the id "plan" alone. The example without an
 * account uses the same data under the id "left".
 */
const plan: ProviderSummary = {
  id: 'plan',
  type: 'openai-codex-oauth',
  name: 'ChatGPT',
  authMode: 'oauth-native',
  alias: 'chat1',
  hasApiKey: true,
}
/**
 * The ids "slow" and "stopped" are also the keys of the notes in the list, one for work under way
 * and one for an error. The long name tests how a row copes with it.
 */
const providers: ProviderSummary[] = [
  saved,
  plan,
  {
    ...saved,
    id: 'slow',
    name: 'A provider with a name that says all about the account behind it, and then some more',
  },
  { ...saved, id: 'stopped', type: 'ollama', name: 'Ollama', baseUrl: local.defaultBaseUrl },
]

/**
 * The ids count from 1 but the index from 0, which matters for the prices: index 1 is model-2,
 * with a peak price that will change, and index 3 is model-4, without a price.
 */
const models = Array.from({ length: 12 }, (_, index) => `maker/model-${index + 1}`)

/** Presses the form's button, so that its outcome shows. */
function Submitted({ children }: { children: ReactNode }) {
  const form = useRef<HTMLDivElement>(null)
  // Runs once, after the children are in the page. A real click takes the same way as a person's
  // press, with the form's own checks. Without a submit button nothing happens.
  useEffect(() => form.current?.querySelector<HTMLButtonElement>('[type=submit]')?.click(), [])
  return <div ref={form}>{children}</div>
}

/**
 * Gives the same provider back whatever was typed, so a form goes on as if it had been stored.
 */
const save = async () => saved
/**
 * Fails as a refused key does, with a reason that can be translated and the full message. With the
 * missing key it is passed too, but the form stops before it calls it.
 */
const refuse = async (): Promise<never> => {
  throw new Refusal(
    'providerRefusal.apiKey-refused',
    'https://api.anthropic.com does not accept the API key. (HTTP 401 Unauthorized)',
  )
}

/**
 * The answers are filed under the name of the request. Checking with satisfies tests the shape
 * without widening the type of the object.
 */
export default {
  title: 'Settings',
  answers: {
    'config:get': undefined,
    'provider:oauthStatus': ({ id }) => ({ connected: id === 'plan', email: 'ada.lovelace@analytical-engine.example' }),
    'provider:cachedModels': ({ id }) => {
      // Makes the list of models show its failed state.
      if (id === 'stopped') throw new Error('There is no provider with the id "stopped".')
      // The id "saved" gets all twelve models; any other that comes this far, such as "new", gets
      // none and shows the empty state.
      return {
        models: id === 'saved' ? models : [],
        refreshedAt: Date.UTC(2027, 0, 1, 9, 30),
        hidden: ['maker/model-2'],
        aliases: { 'maker/model-3': 'Workhorse' },
        displayNames: {
          'maker/model-4': 'Model 4 with a name that its maker has made longer than any row is wide, on a phone',
        },
        reported: {},
        contexts: Object.fromEntries(
          models.map((id) => [id, { contextWindow: 200_000, source: 'provider', editable: true }]),
        ),
        pricing: Object.fromEntries(
          models.map((id, index) => [
            id,
            index === 1
              ? { effective: { input: 0.3, output: 1.2 }, peak: true, changesAt: '2027-01-01T10:00:00.000Z' }
              : { effective: index === 3 ? undefined : { input: 3, output: 15 } },
          ]),
        ),
        thinking: {},
        effortScales: {},
        vision: {},
        maxSubagents: {},
      }
    },
  },
  examples: {
    Navigation: (
      <div className="h-40 max-w-64 bg-sunken">
        <SettingsSidebar section="providers" />
      </div>
    ),
    'A switch': (
      <SectionCard title="Background">
        <SettingRow
          label="Keep running"
          hint="Agents go on when you close the window, and you are told when they need you."
        >
          <Switch aria-label="Keep running" checked onCheckedChange={() => {}} />
        </SettingRow>
      </SectionCard>
    ),
    'Choosing a provider': <ProviderPicker catalog={[hosted, local]} onPick={() => {}} />,
    'New provider': <ProviderForm entry={hosted} onSave={save} onTest={refuse} />,
    'Missing key': (
      <Submitted>
        <ProviderForm entry={hosted} onSave={save} onTest={refuse} />
      </Submitted>
    ),
    'Refused key': (
      <Submitted>
        <ProviderForm provider={saved} entry={hosted} onSave={save} onTest={refuse} />
      </Submitted>
    ),
    Connected: (
      <Submitted>
        <ProviderForm
          provider={saved}
          entry={hosted}
          onSave={save}
          onTest={async () => ({ models: 12 })}
          onStartSession={() => {}}
        />
      </Submitted>
    ),
    'Account of a subscription': <AccountFirst provider={plan}>{null}</AccountFirst>,
    'Subscription without an account': <AccountFirst provider={{ ...plan, id: 'left' }}>{null}</AccountFirst>,
    'List of providers': (
      <div className="flex flex-col gap-4">
        <ProviderList
          providers={providers}
          notes={{
            slow: { text: 'Reading the models…' },
            stopped: { text: 'Cannot reach Ollama at http://localhost:11434 — is it running?', isError: true },
          }}
          runDiscover={async () => {}}
          onAdd={() => {}}
          onOpen={() => {}}
        />
      </div>
    ),
    Models: (
      <SectionCard title="Models">
        <ProviderModelList providerId="saved" />
      </SectionCard>
    ),
    'No models yet': (
      <SectionCard title="Models of a new provider">
        <ProviderModelList providerId="new" />
      </SectionCard>
    ),
    'Models that cannot be read': (
      <SectionCard title="Models of a removed provider">
        <ProviderModelList providerId="stopped" />
      </SectionCard>
    ),
    General: (
      <div className="flex flex-col gap-4">
        <GeneralSection />
      </div>
    ),
  },
} satisfies Gallery
