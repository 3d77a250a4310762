/*
 * Shows the profile components in the gallery with fixed data and handlers that do nothing, so
 * that a click saves or removes nothing. Most examples take their data from `review`, by itself or
 * spread into `others`, so a change to it shows in several at once. What the components ask for
 * over a channel comes from `answers`.
 */
import type { AgentProfile } from '@loomdesk/ipc/areas/profile'
import type { Gallery } from '../../gallery/gallery.ts'
import { readFields } from './profileFields.ts'
import { EscalationCard } from './EscalationCard.tsx'
import { ProfileDefaults } from './ProfileDefaults.tsx'
import { ProfileList } from './ProfileList.tsx'
import { ProfilePage } from './ProfilePage.tsx'

const folder = '/home/ana/.loomdesk/agents'
/**
 * Its two models cover two cases: one with an effort, and one without whose id stands for a model
 * that no longer exists. `nameModel` falls back to that id when it finds no option.
 */
const review: AgentProfile = {
  name: 'review',
  description: 'Looks for faults in finished changes, without changing anything.',
  scope: 'global',
  models: [
    { providerId: 'work', modelId: 'large', reasoningEffort: 'high' },
    { providerId: 'home', modelId: 'a-model-that-has-gone' },
  ],
  tools: ['read_files', 'tracker__search'],
  maxIterations: 40,
  systemPrompt: 'You review changes that somebody else has made. You change no files.',
  path: `${folder}/review.yml`,
  shadowed: false,
}
/**
 * Both are called `backend` but differ in scope. The first keeps the path of `review` from the
 * spread, so the list example gives it a path of its own and marks it as shadowed.
 */
const others: AgentProfile[] = [
  { ...review, name: 'backend', models: [], description: 'Changes services, data models, queries and their tests.' },
  { ...review, name: 'backend', models: [], scope: 'project', path: '/home/ana/shop/.tarvo/agents/backend.yml' },
]
const doNothing = async () => {}

/**
 * “One profile” empties the description of `review`, for which `findProblem` returns
 * `description`, as its name is filled in.
 */
export default {
  title: 'Agent profiles',
  examples: {
    Profiles: (
      <ProfileList
        profiles={[others[1]!, { ...others[0]!, shadowed: true, path: `${folder}/backend.yml` }, review]}
        errors={[
          {
            path: '/home/ana/shop/.tarvo/agents/release.yml',
            message: 'Missing closing YAML frontmatter delimiter in agent config file. ⟦i18n:profileProblem.notClosed⟧',
          },
        ]}
        onOpen={doNothing}
        onRemove={doNothing}
      />
    ),
    'A new one': <ProfilePage fields={readFields()} onChange={doNothing} onSave={doNothing} onBack={doNothing} />,
    'One profile': (
      <ProfilePage
        profile={review}
        sessionId="s"
        fields={{ ...readFields(review), description: '' }}
        onChange={doNothing}
        onSave={doNothing}
        onBack={doNothing}
      />
    ),
    'Default models': <ProfileDefaults />,
    'Who tries again': <EscalationCard profiles={[...others, review]} />,
  },
  answers: {
    'profile:tools': [
      { name: 'read_files', description: 'Reads text files and images.', isReadOnly: true },
      { name: 'editor', description: 'Creates and changes text files, one edit at a time.', isReadOnly: false },
    ],
    'instructions:list': { rules: [], commands: [] },
  },
} satisfies Gallery
