import { type Place, VAULT_PASSWORD } from './place.ts'
import type { Undertaking } from './undertaking.ts'

/** The vault opens with its password and with the last recovery key that a person was shown. */
export class RecoveryKey implements Undertaking {
  readonly sessionIds: readonly string[] = []
  /** The last one that was shown, and renewals after it of which nobody knows what has become. */
  readonly #renewals: { key?: string }[] = []

  async begin(place: Place): Promise<void> {
    await place.ask('vault:identify', { password: VAULT_PASSWORD, recovery: false })
    await this.disturb(place)
  }

  async disturb({ ask }: Place): Promise<void> {
    const renewal: { key?: string } = {}
    this.#renewals.push(renewal)
    const answer = await ask('vault:renewRecoveryKey')
    if ('recoveryKey' in answer) renewal.key = answer.recoveryKey
    this.#renewals.splice(0, this.#renewals.indexOf(renewal))
  }

  async finish({ ask }: Place): Promise<string[]> {
    const { locked } = await ask('vault:status')
    await ask(locked ? 'vault:unlock' : 'vault:identify', { password: VAULT_PASSWORD, recovery: false })
    const [{ key } = {}, ...others] = this.#renewals
    if (key === undefined || others.length > 0) return []
    const isRight = await ask('vault:identify', { password: key, recovery: true }).then(
      () => true,
      () => false,
    )
    return isRight ? [] : ['The recovery key of the vault no longer holds.']
  }
}
