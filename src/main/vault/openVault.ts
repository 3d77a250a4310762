/*
 * Builds one VaultStore and everything that works with it: the executors and tools that sessions
 * get, and the channels served over IPC. Calls go through current(), which points the store to the
 * signed-in account before it is used. Revealing, copying and renewing the recovery key also pass
 * forOwner, which wants an identified owner first. The caller gets the session module, start, the
 * channels and dispose, which has to run at the end to clear the clipboard and lock the store.
 */
import type { SystemClipboard } from '@loomdesk/desktop-shell'
import { localizedError } from '@loomdesk/ipc'
import { authBaseUrl } from '@loomdesk/ipc/areas/auth'
import { language } from '@loomdesk/ipc/areas/system'
import { type IdentityNeeded, vaultChannels } from '@loomdesk/ipc/areas/vault'
import { resolveAuthBaseUrl } from '../account/index.ts'
import type { BrowserManager } from '../browser/index.ts'
import { serve } from '../ipc/index.ts'
import type { World } from '../world/index.ts'
import type { SessionModule } from '../sessions/index.ts'
import { AgentSecrets } from './agentSecrets.ts'
import { canAskForIdentity, confirmIdentity } from './confirmIdentity.ts'
import { createPageExecutors } from './pageSecrets.ts'
import { sweepSecretFiles } from './secretFiles.ts'
import { createSecretExecutors } from './secretExecutors.ts'
import { SecretUsage } from './secretUsage.ts'
import { SopsImport } from './sopsImport.ts'
import { createVaultClipboard } from './vaultClipboard.ts'
import { VaultStore } from './vaultStore.ts'
import { createVaultTools } from './vaultTools.ts'

interface Needs extends Pick<
  World,
  | 'approvals'
  | 'artifactStore'
  | 'config'
  | 'dataDir'
  | 'log'
  | 'now'
  | 'onEvent'
  | 'resolveAccountId'
  | 'secrets'
  | 'sessions'
> {
  /** The desktop's. A server without one copies nothing. */
  clipboard?: SystemClipboard
  /** The pages of the built-in browser. Without a window there are none. */
  pages?: BrowserManager | undefined
}

/** Opens the vault in which people keep what agents may use and never see. */
export function openVault(needs: Needs) {
  const { config, onEvent, resolveAccountId } = needs
  const usage = new SecretUsage(needs)
  const store = new VaultStore({ ...needs, usage })
  // AgentSecrets gets the function rather than the store, so that it can select the account
  // whenever it needs the vault. current is a hoisted declaration and touches store only when
  // called.
  const agentSecrets = new AgentSecrets({ current, usage })
  const sops = new SopsImport({ vault: store, now: needs.now })
  const clipboard = needs.clipboard && createVaultClipboard(needs.clipboard)
  // A change of the setting counts from the next start, as for the account service itself.
  const server = resolveAuthBaseUrl(config.get(authBaseUrl))

  /** The vault of whoever is signed in now. */
  function current(): VaultStore {
    const accountId = resolveAccountId()
    // One account id can exist on two servers, so the key holds both, as server:id. Without a
    // sign-in the key is undefined, not a text with an empty id.
    store.selectAccount(accountId === undefined ? undefined : `${server}:${accountId}`)
    return store
  }

  /** Hands a secret only to whoever has shown that it is theirs. */
  async function forOwner<T>(hand: (vault: VaultStore) => T): Promise<Awaited<T> | IdentityNeeded> {
    const vault = current()
    if (!vault.isIdentified()) {
      if (!canAskForIdentity) return { identityNeeded: true }
      // Taken before the wait and handed back after it, so that the confirmation stands for the
      // state of the vault the person was asked about, not for one it has reached in between.
      const { generation } = vault
      await confirmIdentity(config.get(language) === 'en' ? 'en' : 'es')
      vault.confirmIdentity(generation)
    }
    return await hand(vault)
  }

  // The store follows a sign-in or sign-out at once, not just with the next call.
  const stopFollowing = onEvent(({ kind }) => {
    if (kind === 'auth-status') current()
  })

  const { pages } = needs
  const executors = {
    ...createSecretExecutors({ ...needs, agentSecrets }),
    ...(pages && createPageExecutors({ ...needs, pages, agentSecrets })),
  }
  const sessionModule: SessionModule = {
    // The vault's executors are spread last and win over others of the same name.
    extendConfig: (_, sessionConfig) => ({
      ...sessionConfig,
      toolExecutors: { ...sessionConfig.toolExecutors, ...executors },
    }),
    tools: () => createVaultTools({ ...needs, current }),
  }
  return {
    sessionModule,
    start: () => void sweepSecretFiles(),
    channels: serve(vaultChannels, {
      'vault:status': () => current().status(),
      'vault:create': async (input) => ({ recoveryKey: await current().create(input) }),
      'vault:recoveryKey': () => current().newRecoveryKey ?? null,
      'vault:keepRecoveryKey': () => current().keepRecoveryKey(),
      'vault:renewRecoveryKey': () => forOwner(async (vault) => ({ recoveryKey: await vault.renewRecoveryKey() })),
      'vault:unlock': (proof) => current().unlock(proof),
      'vault:lock': () => current().lockAndForget(),
      'vault:list': ({ query }) => current().list(query),
      'vault:upsert': (entry) => current().upsert(entry),
      'vault:delete': ({ id, expectedUpdatedAt }) => current().delete(id, expectedUpdatedAt),
      'vault:setAgentAccess': async ({ ids, allowed }) => ({ updated: await current().setAgentAccess(ids, allowed) }),
      'vault:restore': ({ id, replacedAt }) => current().restore(id, replacedAt),
      'vault:identify': (proof) => current().identify(proof),
      'vault:reveal': ({ id }) => forOwner((vault) => ({ value: vault.reveal(id) })),
      'vault:copy': ({ id }) =>
        forOwner((vault) => {
          // Checked before reveal, so without a clipboard no value is read.
          if (!clipboard) throw localizedError('There is no clipboard to copy to.', 'vault.errors.clipboard')
          return clipboard.copy(vault.reveal(id))
        }),
      async 'vault:sopsPreview'({ directory }) {
        // SopsImport holds the store itself, so the account has to be selected here; the answer of
        // current() is not needed.
        current()
        return sops.prepare(directory)
      },
      async 'vault:sopsImport'({ previewId, ids }) {
        // The person may have changed accounts since the preview, so the account is selected
        // again.
        current()
        return { imported: await sops.import(previewId, ids) }
      },
      'vault:groupList': () => current().listGroups(),
      'vault:groupCreate': ({ name }) => current().createGroup(name),
      'vault:groupDelete': async ({ id }) => ({ ungrouped: await current().deleteGroup(id) }),
    }),
    async dispose() {
      // First the listener goes, so that no event selects an account during the wait. The flush is
      // awaited before the store locks.
      stopFollowing()
      await clipboard?.flush()
      store.lock()
    },
  }
}
