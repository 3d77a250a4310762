import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'

const derive = promisify<string, Buffer, number, object, Buffer>(scrypt)

/** Stands in front of each hash, so that a higher cost can come with another number. */
const version = '1'
const cost = { N: 2 ** 15, r: 8, p: 3, maxmem: 64 * 1024 * 1024 }
const hashBytes = 32

export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16)
  const hash = await derive(password, salt, hashBytes, cost)
  return [version, salt.toString('base64'), hash.toString('base64')].join('$')
}

/** Takes as long without a stored hash, so that its duration doesn't tell whether there is an account. */
export async function isPassword(password: string, stored: string | undefined): Promise<boolean> {
  const [, salt = '', hash = ''] = stored?.split('$') ?? []
  const derived = await derive(password, Buffer.from(salt, 'base64'), hashBytes, cost)
  const expected = Buffer.from(hash, 'base64')
  return expected.length === hashBytes && timingSafeEqual(derived, expected)
}
