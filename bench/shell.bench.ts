/*
 * Measures how long the desktop shell takes from launch until a script on its page has reached the
 * main process, next to a bare browser window, and how fast calls cross the bridge. A small page
 * written to a temporary folder does the reporting, and `openWithBridge` answers it and turns its
 * requests into promises. Starts are timed in alternating launches, the bridge in one more launch
 * after them.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startShell } from '@loomdesk/desktop-shell'
import { launchShell } from '@loomdesk/desktop-shell/launch'
import { headless, openBareWindow } from './bareWindow.ts'
import { type Measurement, median } from './measure.ts'

const launches = 9

/** What the page does: it reports as soon as its first script runs, then measures calls in small batches. */
const pageScript = `
const median = (times) => times.sort((a, b) => a - b)[times.length >> 1]
async function measure(batches, size, argument) {
  const times = []
  for (let batch = 0; batch < batches; batch++) {
    const start = performance.now()
    for (let call = 0; call < size; call++) await bench.invoke('echo', argument)
    times.push((performance.now() - start) / size)
  }
  return median(times)
}
bench.invoke('here').then(async (wanted) => {
  if (wanted) bench.invoke('measured', { call: await measure(50, 20, {}), megabyte: await measure(20, 1, 'x'.repeat(1e6)) })
})`

export const title = 'The window and its bridge'

/** Compares the application's window with a bare browser window, and the bridge with its goals. */
export async function bench(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'shell-bench-'))
  // It has to be set before the first launch. The `finally` block deletes it again, so that it
  // does not reach other benches in the same process.
  process.env['LOOMDESK_APP_DATA_DIR'] = join(folder, 'data')
  mkdirSync(join(folder, 'page'))
  writeFileSync(join(folder, 'page', 'index.html'), '<title>bench</title><script src="bench.js"></script>')
  writeFileSync(join(folder, 'page', 'bench.js'), pageScript)
  try {
    // The first start makes the profile.
    await openBareWindow(join(folder, 'bare'))
    // The times of these two first launches are thrown away.
    await openWithBridge(folder)
    const bare: number[] = []
    const withBridge: number[] = []
    // The two windows take turns, so that a machine that grows slower or faster does not favour
    // one of them.
    for (let launch = 0; launch < launches; launch++) {
      bare.push(await openBareWindow(join(folder, 'bare')))
      withBridge.push((await openWithBridge(folder)).openedAfter)
    }
    // The calls are measured in a launch of their own, since their load has no place in the
    // starts. The page averages 20 calls per batch and takes the median of 50 batches, because one
    // call is too short to time well.
    const { call, megabyte } = (await openWithBridge(folder, true)).measured
    return [
      {
        name: 'from launch to a page with its bridge',
        value: median(withBridge),
        unit: 'ms',
        baseline: { name: 'a bare browser window', value: median(bare) },
        goal: { underTimes: 1.2 },
      },
      { name: 'a call and its answer', value: call, unit: 'ms', goal: { under: 0.3 } },
      { name: '1 MB there and back', value: megabyte, unit: 'ms', goal: { under: 40 } },
    ]
  } finally {
    delete process.env['LOOMDESK_APP_DATA_DIR']
    rmSync(folder, { recursive: true, force: true })
  }
}

/**
 * The page first calls `here`, which ends the start time, and receives `measure` as the answer. If
 * that is true, it times its `echo` calls and sends the figures as `measured`.
 */
async function openWithBridge(folder: string, measure = false) {
  const here = Promise.withResolvers<number>()
  const measured = Promise.withResolvers<{ call: number; megabyte: number }>()
  // The clock starts before `launchShell`, so the start of the browser process counts too.
  const start = performance.now()
  const launch = await launchShell({
    applicationName: 'bench',
    launchArguments: [],
    headless,
    crashDumpsDir: join(folder, 'crash-dumps'),
  })
  if (!launch) throw new Error('Another instance runs.')
  const shell = startShell(launch, { version: '0', folder: import.meta.dirname, log: console })
  await shell.displays()
  await shell.openWindow({
    title: 'bench',
    bounds: { width: 1280, height: 820 },
    maximized: false,
    page: { folder: join(folder, 'page') },
    bridgeScript: `shell.expose('bench', { invoke: shell.invoke })`,
    // Anything but `here` gets its argument back. That is how the megabyte of the `echo` call
    // travels in both directions.
    async onRequest(channel, argument) {
      if (channel === 'here') here.resolve(performance.now() - start)
      if (channel === 'measured') measured.resolve(argument as { call: number; megabyte: number })
      return channel === 'here' ? measure : argument
    },
    decideNavigation: () => ({ action: 'deny', openExternal: false }),
  })
  const openedAfter = await here.promise
  // Without `measure` the page never sends its figures, and waiting for them would hang, so zeros
  // take their place.
  const result = { openedAfter, measured: measure ? await measured.promise : { call: 0, megabyte: 0 } }
  // The shell has to be gone before the next launch, which would otherwise find another instance
  // running.
  await shell.dispose()
  return result
}
