/*
 * Measures what a vault of 4,999 entries costs to unlock and to read, and what it costs to mask
 * five secrets in a long output. The vault is created and filled in a new folder before anything
 * is timed, and the folder is removed at the end. Unlocking takes turns with a bare key
 * derivation, so that what the entries add can be told from the price of the password.
 */
import { randomBytes, scrypt } from 'node:crypto'
import { rmSync } from 'node:fs'
import { SecretMask } from '@loomdesk/engine-shared'
import { createMemorySecretStore } from '../src/main/secrets/index.ts'
import { SecretUsage } from '../src/main/vault/secretUsage.ts'
import { VaultStore } from '../src/main/vault/vaultStore.ts'
import { makeFolderOnDisk, type Measurement, time, timeByTurns } from './measure.ts'
import { silentLog } from './silentLog.ts'

const ENTRIES = 4_999
/**
 * A line has 62 bytes, so this is 9,920,000 bytes, the 10 MB of the result.
 */
const OUTPUT = Buffer.from('12:00:00 INFO an ordinary line of a program that prints a lot\n'.repeat(160_000))
const PIECE = 64 * 1024

export const title = 'The vault'

/** What a vault of many secrets costs, and the output of a command that gets some. */
export async function bench(): Promise<Measurement[]> {
  const folder = makeFolderOnDisk()
  try {
    const needs = { dataDir: folder, log: silentLog, now: Date.now }
    const usage = new SecretUsage(needs)
    const vault = new VaultStore({ ...needs, usage, secrets: createMemorySecretStore() })
    vault.selectAccount('ada')
    const proof = { password: 'correct horse', recovery: false }
    await vault.create(proof)
    const entry = {
      username: 'ada',
      origin: 'https://example.com',
      environments: ['prod'],
      tags: ['a'],
      agentAllowed: true,
    }
    await vault.importEntries(
      Array.from({ length: ENTRIES }, (_, index) => ({ ...entry, name: `Entry ${index}`, value: `secret ${index}` })),
    )
    const { bare, unlocking } = await timeByTurns(7, {
      bare: deriveKey,
      // Each turn locks the vault first, so that every unlocking starts from a locked one. The
      // locking counts in the time.
      unlocking() {
        vault.lock()
        return vault.unlock(proof)
      },
    })
    // Listed once before the timing, to keep out what only the first reading after an unlocking
    // may cost.
    vault.list()
    const reading = await timeByTurns(50, { status: () => vault.status(), list: () => vault.list() })
    const secrets = Array.from({ length: 5 }, () => randomBytes(24).toString('base64'))
    return [
      {
        name: `unlocking ${ENTRIES} entries`,
        value: unlocking,
        unit: 'ms',
        baseline: { name: 'the key derivation', value: bare },
        goal: { underTimes: 1.1 },
      },
      { name: "the page's regular reading", value: reading.status + reading.list, unit: 'ms', goal: { under: 5 } },
      {
        name: '10 MB of output with five secrets',
        value: await time(() => maskOutput(new SecretMask(secrets, '*'))),
        unit: 'ms',
        goal: { under: 300 },
      },
    ]
  } finally {
    rmSync(folder, { recursive: true })
  }
}

function maskOutput(mask: SecretMask): void {
  // A subarray shares the memory of the output, so no copying is timed. The last of the 152 pieces
  // is shorter, with 24,064 bytes, because subarray stops at the end of the buffer.
  for (let at = 0; at < OUTPUT.length; at += PIECE) mask.append(OUTPUT.subarray(at, at + PIECE))
  mask.end()
}

function deriveKey(): Promise<void> {
  return new Promise((resolve, reject) => {
    // scrypt needs about 128 * N * r bytes, here 128 MiB. That is above Node's default limit of 32
    // MiB, so without maxmem the call would fail.
    const settings = { N: 2 ** 17, r: 8, p: 1, maxmem: 2 ** 28 }
    scrypt('correct horse', randomBytes(32), 32, settings, (error) => (error ? reject(error) : resolve()))
  })
}
