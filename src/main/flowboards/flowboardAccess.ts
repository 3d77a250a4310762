import { join } from 'node:path'
import { StoredFile } from '@loomdesk/engine-shared/storage'
import { z } from 'zod'
import { describeRefusal, type openProjects } from '../projects/index.ts'
import type { World } from '../world/index.ts'

interface Needs extends Pick<World, 'dataDir' | 'log' | 'resolveAccountId'> {
  projects: { access: Pick<ReturnType<typeof openProjects>['access'], 'findFailure'> }
}

const GrantsFile = z.looseObject({
  version: z.literal(1),
  grants: z.array(z.looseObject({ accountId: z.string(), projectId: z.string() })),
})

/**
 * Lets people work on the boards of their projects while the account service is out of reach: its last answer to the same
 * account counts. The local copy of a project could not tell, since it serves all accounts.
 */
export class FlowboardAccess {
  readonly #needs: Needs
  readonly #file: StoredFile<z.infer<typeof GrantsFile>>

  constructor(needs: Needs) {
    this.#needs = needs
    this.#file = new StoredFile(join(needs.dataDir, 'flowboard-access.json'), {
      schema: GrantsFile,
      empty: { version: 1, grants: [] },
      mode: 0o600,
      onDamage: (damage) => needs.log.error(damage, 'Who may work on flowboards is damaged'),
    })
  }

  async require(projectId: string): Promise<void> {
    const accountId = this.#needs.resolveAccountId() ?? ''
    const failure = await this.#needs.projects.access.findFailure(projectId)
    const isSame = (grant: { accountId: string; projectId: string }) =>
      grant.accountId === accountId && grant.projectId === projectId
    const isGranted = this.#file.read().grants.some(isSame)
    if (failure === 'offline' && isGranted) return
    // Other failures, such as too many requests, say nothing of the account.
    const isAllowed = failure === undefined
    if (isAllowed !== isGranted && (isAllowed || failure === 'not_found' || failure === 'not_allowed')) {
      await this.#file.change((file) => {
        const others = file.grants.filter((grant) => !isSame(grant))
        return { ...file, grants: isAllowed ? [...others, { accountId, projectId }] : others }
      })
    }
    if (failure !== undefined) throw describeRefusal(failure, projectId, 'Flowboard')
  }
}
