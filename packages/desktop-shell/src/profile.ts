import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { pageHost } from './address.ts'
import { replaceText } from './replaceText.ts'
import type { Rectangle } from './shell.ts'

// The name under which the browser looks for the place of the application's window. It saves that place as well, but in
// a way that it does not find again, because the address has a dot.
const placementName = `${pageHost}_/`

const firstPlacement: Placement = { normal: { x: 60, y: 40, width: 1280, height: 820 }, maximized: false }

const firstPreferences = {
  browser: { app_window_placement: { [placementName]: toBrowser(firstPlacement) } },
  // What a browser offers on its own account has no place in the window of an application.
  autofill: { credit_card_enabled: false, profile_enabled: false },
  credentials_enable_service: false,
  // In the system's own dialog, as applications do.
  download: { prompt_for_download: true },
  // It would cover the sidebar after each download.
  download_bubble: { partial_view_enabled: false },
  // A page fetched in advance goes past whoever watches what others send.
  net: { network_prediction_options: 2 },
  search: { suggest_enabled: false },
  translate: { enabled: false },
}

/** Makes the browser's folder ready. The caller is the only one who uses it, so a browser in there is left over. */
export async function prepareProfile(folder: string): Promise<void> {
  await endLeftOver(folder)
  // The browser has lost or damaged the file, or has never started.
  if (readPlacement(folder)) {
    catchUp(preferencesOf(folder))
    return
  }
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 })
  writeFileSync(preferencesOf(folder), JSON.stringify(firstPreferences))
}

/**
 * Adds newer preferences to the profile of an earlier version. The rest of the text stays, as when the window's place
 * is written.
 */
function catchUp(file: string): void {
  const preferences = readFileSync(file, 'utf8')
  const changed = ['download', 'download_bubble'].reduce(addFirstPreferences, preferences)
  if (changed === preferences) return
  replaceText(file, changed)
}

function addFirstPreferences(preferences: string, name: string): string {
  const wanted = firstPreferences[name as 'download' | 'download_bubble']
  const [found] = new RegExp(String.raw`"${name}":\{(?:[^"{}]|"(?:[^"\\]|\\.)*")*\}`).exec(preferences) ?? []
  const facts = found ? (JSON.parse(`{${found}}`) as Record<string, object>)[name] : {}
  const changed = `"${name}":${JSON.stringify({ ...facts, ...wanted })}`
  if (!found) return preferences.replace('{', () => `{${changed},`)
  return preferences.replace(found, () => changed)
}

/** Where the browser shows the application's window when it starts. */
export interface Placement {
  normal: Rectangle
  maximized: boolean
}

/** Answers nothing when the file is missing or damaged. The browser then starts with one of its own. */
export function readPlacement(folder: string): Placement | undefined {
  try {
    const preferences = JSON.parse(readFileSync(preferencesOf(folder), 'utf8')) as typeof firstPreferences
    const { left, top, right, bottom, maximized } = preferences.browser.app_window_placement[placementName]
    return { normal: { x: left, y: top, width: right - left, height: bottom - top }, maximized }
  } catch {
    return undefined
  }
}

/** How large the browser shows the application's page. */
export function readZoom(folder: string): number {
  try {
    const { partition } = JSON.parse(readFileSync(preferencesOf(folder), 'utf8')) as ZoomPreferences
    const level = partition?.per_host_zoom_levels?.x?.[pageHost]?.zoom_level ?? partition?.default_zoom_level?.x ?? 0
    return 1.2 ** level
  } catch {
    return 1
  }
}

/** Levels count the steps from the normal size. "x" stands for the profile's own pages. */
interface ZoomPreferences {
  partition?: {
    default_zoom_level?: { x?: number }
    per_host_zoom_levels?: { x?: Record<string, { zoom_level: number } | undefined> }
  }
}

/** Lets the next start show the window at once where it will be wanted. The browser must have ended. */
export function writePlacement(folder: string, placement: Placement): void {
  const file = preferencesOf(folder)
  // As text, because the browser tells 1.0 from 1, and JSON.stringify does not.
  const preferences = readFileSync(file, 'utf8')
  const start = preferences.indexOf(`"${placementName}":{`)
  if (start < 0) return
  const end = preferences.indexOf('}', start) + 1
  const place = `"${placementName}":${JSON.stringify(toBrowser(placement))}`
  replaceText(file, preferences.slice(0, start) + place + preferences.slice(end))
}

function toBrowser({ normal: { x, y, width, height }, maximized }: Placement) {
  return { left: x, top: y, right: x + width, bottom: y + height, maximized }
}

function preferencesOf(folder: string): string {
  return join(folder, 'Default', 'Preferences')
}

/** A busy machine takes long to save what pages have stored. By force, all that was typed in the last minute would be lost. */
export const MAX_SAVING_MS = 10_000

/**
 * A browser that outlived its application, or the lock of one that lost its power, would keep the next one from starting.
 * Windows has no such lock: there the folder is free as soon as the process has ended.
 */
export async function endLeftOver(folder: string): Promise<void> {
  const processId = readOwner(folder)
  const isLeftOver = () => runsWith(processId, `--user-data-dir=${folder}`)
  // The browser notices that the application is gone, saves its files and ends.
  for (let waited = 0; waited < MAX_SAVING_MS && isLeftOver(); waited += 50) await sleep(50)
  if (isLeftOver()) process.kill(processId, 'SIGKILL')
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie'])
    rmSync(join(folder, name), { force: true })
}

/**
 * The browser removes its lock before it has saved what pages have stored, and another one that starts meanwhile begins with
 * an empty storage. So its process is known without the lock as well.
 */
export function rememberOwner(folder: string, processId: number): void {
  try {
    writeFileSync(ownerFile(folder), String(processId))
  } catch {
    // On a full disk the lock has to do.
  }
}

/** The id of the last process that had the folder. */
function readOwner(folder: string): number {
  try {
    // The lock is a link to the machine's name and the process's id.
    const lock = readLink(join(folder, 'SingletonLock'))
    return Number(lock === undefined ? readFileSync(ownerFile(folder), 'utf8') : lock.split('-').at(-1))
  } catch {
    return 0
  }
}

function ownerFile(folder: string): string {
  return join(folder, 'browser.pid')
}

function readLink(path: string): string | undefined {
  try {
    return readlinkSync(path)
  } catch {
    return undefined
  }
}

function runsWith(processId: number, argument: string): boolean {
  if (!(processId > 0)) return false
  try {
    // Reading its command line takes long where that needs a program. This fails when there is no such process.
    process.kill(processId, 0)
    const command =
      process.platform === 'linux'
        ? readFileSync(`/proc/${processId}/cmdline`, 'utf8')
        : execFileSync('ps', ['-ww', '-o', 'args=', '-p', String(processId)], { encoding: 'utf8' })
    return command.includes(argument)
  } catch {
    return false
  }
}
