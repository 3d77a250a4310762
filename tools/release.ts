import { execFileSync } from 'node:child_process'
import { createHash, createPrivateKey, createPublicKey, sign } from 'node:crypto'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import {
  ENTRY,
  getReleasePlatform,
  LAUNCHER,
  NODE,
  type Release,
  RELEASE_FILE,
} from '../packages/desktop-shell/src/installation.ts'

const launcher =
  process.platform === 'win32'
    ? `@echo off
set /p version=<"%~dp0current"
set folder=%~dp0versions\\%version%
rem Without this host, a console would stay open beside the window.
start "" conhost.exe --headless "%folder%\\${NODE}" "%folder%\\${ENTRY}" %*
`
    : `#!/bin/sh
file=$(readlink -f "$0")
root=\${file%/*}
read -r version < "$root/current"
exec "$root/versions/$version/${NODE}" "$root/versions/$version/${ENTRY}" "$@"
`

interface ReleaseOptions {
  version: string
  /** An Ed25519 key, as the text of a PEM file. It stays here: the archive has the public one. */
  privateKey: string
  /** Where the archive goes, with what the feed answers about it. A web server only has to serve this folder. */
  outFolder: string
  /** Puts the application into the version's folder. */
  fill(folder: string): void
}

/** Packs one version of the application: the archive that people unpack, and that installed copies update themselves from. */
export function writeRelease({ version, privateKey, outFolder, fill }: ReleaseOptions): string {
  const platform = getReleasePlatform()
  if (platform === 'unknown') throw new Error('There are no releases for this kind of machine.')
  const key = createPrivateKey(privateKey)
  if (key.asymmetricKeyType !== 'ed25519') throw new Error('Releases are signed with an Ed25519 key.')
  const publicKey = createPublicKey(key).export({ type: 'spki', format: 'pem' }).toString()
  const staging = mkdtempSync(join(tmpdir(), 'loomdesk-release-'))
  try {
    const root = join(staging, 'LoomDesk')
    const folder = join(root, 'versions', version)
    mkdirSync(folder, { recursive: true })
    fill(folder)
    writeFileSync(join(folder, RELEASE_FILE), JSON.stringify({ version, platform, publicKey } satisfies Release))
    writeFileSync(join(root, 'current'), version)
    writeFileSync(join(root, LAUNCHER), launcher, { mode: 0o755 })

    const archive = `loomdesk-${version}-${platform}.tar.gz`
    const path = join(outFolder, archive)
    mkdirSync(outFolder, { recursive: true })
    // The files belong to who unpacks them, not to the user who has packed them.
    const owner = process.platform === 'linux' ? ['--owner=0', '--group=0', '--numeric-owner'] : ['--uid=0', '--gid=0']
    execFileSync('tar', ['-czf', path, ...owner, 'LoomDesk'], { cwd: staging })
    const digest = createHash('sha512').update(readFileSync(path)).digest()
    const signature = sign(null, digest, key).toString('base64')
    const answer = { version, archive, size: statSync(path).size, signature }
    writeFileSync(join(outFolder, `${platform}.json`), JSON.stringify(answer))
    return path
  } finally {
    rmSync(staging, { recursive: true, force: true })
  }
}
