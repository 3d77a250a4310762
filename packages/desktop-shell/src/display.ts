/*
 * Finds a usable display by connecting to the servers that the environment names: Wayland's
 * socket, then X11's local socket, then X11 over TCP. The first to accept a connection settles it;
 * a refusal only moves on to the next.
 */
import { connect, type NetConnectOpts } from 'node:net'
import { resolve } from 'node:path'

/** Whether there is a display to open a window on. Only Linux may run without one. */
export async function hasDisplay(env: NodeJS.ProcessEnv = process.env): Promise<boolean> {
  if (process.platform === 'darwin' || process.platform === 'win32') return true
  const { DISPLAY = '', WAYLAND_DISPLAY, XDG_RUNTIME_DIR = '/' } = env
  // `:1.0` yields an empty host and number 1, hence socket `X1` and port 6001 on localhost.
  const [, host, number] = /^(.*):(\d+)/.exec(DISPLAY) ?? []
  const servers: NetConnectOpts[] = [
    ...(WAYLAND_DISPLAY ? [{ path: resolve(XDG_RUNTIME_DIR, WAYLAND_DISPLAY) }] : []),
    ...(number
      ? [{ path: `/tmp/.X11-unix/X${number}` }, { host: host || 'localhost', port: 6000 + Number(number) }]
      : []),
  ]
  for (const server of servers) if (await answers(server)) return true
  return false
}

function answers(server: NetConnectOpts): Promise<boolean> {
  return new Promise((done) => {
    const socket = connect(server, () => {
      socket.destroy()
      done(true)
    })
    socket.once('error', () => done(false))
  })
}
