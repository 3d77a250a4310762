import { spawn } from 'node:child_process'

// Some openers stay for as long as the browser that they started.
const opensWithinMs = 5000

/** Opens a web address in the default browser. The address may come from a model or a tool. */
export async function openExternal(url: string): Promise<void> {
  const address = URL.parse(url)
  if (address?.protocol !== 'https:' && address?.protocol !== 'http:') {
    throw new Error(`Only web addresses can be opened in the browser, not ${JSON.stringify(url)}.`)
  }
  const [program, ...parameters] = openers[process.platform] ?? ['xdg-open']
  // Without a shell in between, so that the address stays one argument whatever it holds.
  const child = spawn(program, [...parameters, address.href], { stdio: 'ignore', detached: true })
  child.unref()
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  const patience = setTimeout(resolve, opensWithinMs)
  child.once('error', reject)
  child.once('exit', (code) => {
    if (code === 0) resolve()
    else reject(new Error(`${program} ended with code ${code}.`))
  })
  try {
    await promise
  } catch (error) {
    throw new Error(`The default browser did not open ${address.href}.`, { cause: error })
  } finally {
    clearTimeout(patience)
  }
}

const openers: Partial<Record<NodeJS.Platform, [string, ...string[]]>> = {
  darwin: ['open'],
  win32: ['rundll32.exe', 'url.dll,FileProtocolHandler'],
}
