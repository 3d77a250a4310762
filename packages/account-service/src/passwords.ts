import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'

const derive = promisify<string, Buffer, number, object, Buffer>(scrypt)

/** Stands in front of each hash, so that a higher cost can come with another number. */
const version = '1'
const hashBytes = 32

export class Passwords {
  readonly #cost: object

  /** Hashes that were made with another cost fit no password. */
  constructor(N = 2 ** 15) {
    this.#cost = { N, r: 8, p: 3, maxmem: 64 * 1024 * 1024 }
  }

  async hash(password: string): Promise<string> {
    const salt = randomBytes(16)
    const hash = await derive(password, salt, hashBytes, this.#cost)
    return [version, salt.toString('base64'), hash.toString('base64')].join('$')
  }

  /** Takes as long without a stored hash, so that its duration doesn't tell whether there is an account. */
  async isRight(password: string, stored: string | undefined): Promise<boolean> {
    const [, salt = '', hash = ''] = stored?.split('$') ?? []
    const derived = await derive(password, Buffer.from(salt, 'base64'), hashBytes, this.#cost)
    const expected = Buffer.from(hash, 'base64')
    return expected.length === hashBytes && timingSafeEqual(derived, expected)
  }
}
