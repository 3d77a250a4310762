import { spawn, spawnSync } from 'node:child_process'
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { delimiter, join } from 'node:path'
import { type Connection, Server, utils } from 'ssh2'
import { onTestFinished, vi } from 'vitest'
import { useFolder } from './folder.ts'

/** The pretend machine's name for `ssh`, which the program of this machine reaches it with. */
export const REMOTE = 'ana@elsewhere'

const findProgram = (name: string) => spawnSync('which', [name], { encoding: 'utf8' }).stdout?.trim() ?? ''

/** What the tests take from the machine that they run on. */
export const hasRemotePrograms = ['ssh', 'tmux'].every(findProgram)

/** Another machine in the same process: it runs the commands that arrive over ssh, with a home and a tmux of its own. */
export async function openRemoteMachine() {
  const root = useFolder()
  const home = join(root, 'home')
  const programs = join(root, 'bin')
  for (const folder of [home, programs]) mkdirSync(folder)
  const env = { PATH: process.env.PATH, HOME: home, TMUX_TMPDIR: root, LANG: 'C.UTF-8' }
  const key = utils.generateKeyPairSync('ed25519')
  const connections = new Set<Connection>()

  const open = (port: number) => {
    const server = new Server({ hostKeys: [key.private] }, (connection) => {
      connections.add(connection)
      connection.on('close', () => connections.delete(connection))
      connection.on('error', () => {})
      connection.on('authentication', (attempt) => attempt.accept())
      connection.on('session', (acceptSession) => {
        acceptSession().on('exec', (accept, _, { command }) => {
          const stream = accept()
          // As every ssh server does, it gives the text to the person's shell.
          const child = spawn('/bin/sh', ['-c', command], { env, cwd: home })
          child.stdout.pipe(stream, { end: false })
          child.stderr.pipe(stream.stderr, { end: false })
          child.on('error', () => {})
          child.on('close', (code) => {
            stream.exit(code ?? 255)
            stream.end()
          })
        })
      })
    })
    return new Promise<Server>((resolve) => server.listen(port, '127.0.0.1', () => resolve(server)))
  }
  let server = await open(0)
  const { port } = server.address() as AddressInfo
  const disconnect = () => {
    server.close()
    for (const connection of connections) connection.end()
  }

  const options = [
    ['HostName', '127.0.0.1'],
    ['Port', String(port)],
    ['StrictHostKeyChecking', 'no'],
    ['UserKnownHostsFile', '/dev/null'],
    ['LogLevel', 'ERROR'],
  ].map(([name, value]) => `${name} ${value}\n`)
  writeFileSync(join(root, 'config'), `Host elsewhere\n${options.join('')}`)
  // A program of its own, since `ssh` takes the home folder from the system's users and not from the environment.
  const path = process.env.PATH ?? ''
  writeFileSync(join(programs, 'ssh'), `#!/bin/sh\nexec "${findProgram('ssh')}" -F "${join(root, 'config')}" "$@"\n`)
  chmodSync(join(programs, 'ssh'), 0o755)
  vi.stubEnv('PATH', programs + delimiter + path)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    spawnSync('tmux', ['kill-server'], { env })
    disconnect()
  })
  return {
    home,
    disconnect,
    async reconnect(): Promise<void> {
      server = await open(port)
    },
    listTmuxSessions: () => spawnSync('tmux', ['ls', '-F', '#S'], { env, encoding: 'utf8' }).stdout.split('\n'),
  }
}
