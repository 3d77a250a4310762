/*
 * Examples of the vault's components in their various states, fed with the sample entries and with
 * callbacks that do nothing. Below them stand fixed answers for the two channels that a row calls
 * to reveal and to copy. Neither answer has `identityNeeded`, so `askAsOwner` would return them
 * directly, without its question.
 */
import type { Gallery } from '../../gallery/gallery.ts'
import { SecretCall } from './SecretCall.tsx'
import { LockedVault } from './LockedVault.tsx'
import { NewVault } from './NewVault.tsx'
import { RecoveryKeyCard } from './RecoveryKeyCard.tsx'
import { SecretList } from './SecretList.tsx'
import { SecretPage } from './SecretPage.tsx'
import { entries, work } from './vault.fixture.ts'

const doNothing = () => {}

/**
 * The sample entries are chosen for what they bring out: the list shows one entry under Work and
 * two without a group, and `entries[1]` has a replacement time, so its page includes the earlier
 * secrets. The revealed value has several lines, which shows that a row keeps its line breaks.
 */
export default {
  title: 'Vault',
  examples: {
    'No vault yet': <NewVault />,
    'The recovery key': <RecoveryKeyCard recoveryKey={'0123456789abcdef'.repeat(4)} />,
    Locked: <LockedVault />,
    Secrets: <SecretList entries={entries} groups={[work]} search="" onSearch={doNothing} onOpen={doNothing} />,
    'No secrets yet': <SecretList entries={[]} groups={[]} search="" onSearch={doNothing} onOpen={doNothing} />,
    'What an agent asks for': (
      <>
        <SecretCall
          input={{
            secrets: [
              { secret: 'Deploy key · prod', variable: 'KEY_FILE', isFile: true },
              { secret: 'Mail', variable: 'MAIL', isFile: false },
            ],
          }}
        />
        <SecretCall input={{ secret: 'Mail', replaces: true, characters: 24, website: 'https://mail.example.com' }} />
        <SecretCall input={{ secret: 'Shop', replaces: false, characters: 17, isKnown: true, inAllProjects: true }} />
        <SecretCall input={{ secret: 'Shop', group: 'Work' }} />
        <SecretCall input={{ secret: 'Mail', page: 'https://mail.example.com', field: 'login' }} />
        <SecretCall input={{ secret: 'Mail', website: '*', before: 'https://mail.example.com' }} />
        <SecretCall input={{ delete: 2, names: ['CI / token', 'CI / key'], deleteGroup: 'CI' }} />
      </>
    ),
    'One secret': (
      <SecretPage entry={entries[1]} groups={[work]} knownEnvironments={['dev', 'prod']} onBack={doNothing} />
    ),
  },
  answers: {
    'vault:reveal': { value: '-----BEGIN KEY-----\nb3BlbnNzaC1rZXktdjEAAAAABG5vbmU\n-----END KEY-----\n' },
    'vault:copy': { clearsInSeconds: 30 },
  },
} satisfies Gallery
