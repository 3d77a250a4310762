/*
 * Serves the file channels and ties their requests to folders. A request that names a session has
 * its folder looked up at the time of the call, so a session that moves to another folder needs no
 * update here. A request that names a folder instead is first held against the roots or the known
 * folders. The state kept here is `followed`, which lasts until `dispose`, while a probe reports
 * folders too large to watch.
 */
import { resolve } from 'node:path'
import { localizedText } from '@loomdesk/ipc'
import { fsChannels } from '@loomdesk/ipc/areas/fs'
import { attachmentPathProblem } from '../../shared/plans/attachmentPath.ts'
import { LOCAL_DEVICE_ID, serve, type Events } from '../ipc/index.ts'
import type { DoctorProbe } from '../system/index.ts'
import { listUnwatchedFolders } from '../watch/index.ts'
import { driveOf, resolveBrowsableDirectory } from './browseFolders.ts'
import { findFiles } from './findFiles.ts'
import { FollowedFolders } from './followedFolders.ts'
import { listFolder } from './listFolder.ts'
import { locateFiles } from './locateFiles.ts'
import { readAttachmentPreview, readWorkspaceFile, writeWorkspaceFile } from './workspaceFile.ts'

interface Needs extends Pick<Events, 'broadcast' | 'onEvent'> {
  sessions: {
    resolveFolder(sessionId: string): string
    access: { write<T>(sessionId: string, work: () => T | Promise<T>): Promise<T> }
  }
  /** The folders of the sidebar and of all sessions, archived ones included. */
  listKnownFolders(): string[]
}

/** Lets people find, read and change the files of a session's folder. */
export function openFiles({ sessions, listKnownFolders, ...events }: Needs) {
  /** The folder in which the session's agent works. */
  const resolveCwd = (sessionId: string) => sessions.resolveFolder(sessionId)
  const followed = new FollowedFolders({ resolveCwd, ...events })
  const channels = serve(fsChannels, {
    'fs:glob': async ({ query, limit, ...place }, { deviceId }) => {
      if ('sessionId' in place) return findFiles(resolveCwd(place.sessionId), query, limit)
      const { folder } = place
      // The window may begin a session anywhere, and another device sees no file names beyond the folders in use.
      const roots = deviceId === LOCAL_DEVICE_ID ? [driveOf(folder)] : listKnownFolders()
      const { resolved } = await resolveBrowsableDirectory(folder, roots)
      // Searches the `resolved` path rather than `folder` as it was sent, so that what was judged
      // is also what is searched.
      return findFiles(resolved, query, limit)
    },
    'fs:locate': ({ sessionId, names }) => locateFiles(resolveCwd(sessionId), names),
    'fs:tree': ({ sessionId, path }) => listFolder(resolveCwd(sessionId), path),
    'fs:read': ({ sessionId, path, ...options }) => readWorkspaceFile(resolveCwd(sessionId), path, options),
    'fs:readAttachment'({ path, ...place }) {
      if ('sessionId' in place) return readAttachmentPreview(resolveCwd(place.sessionId), path)
      // The next line compares whole strings, so a trailing slash has to go first: `/work/shop/`
      // matches a known `/work/shop`, while `/work/shop/src` does not.
      const folder = resolve(place.folder)
      const isInside = attachmentPathProblem(path) === undefined && listKnownFolders().includes(folder)
      if (isInside) return readAttachmentPreview(folder, path)
      throw new Error(`${path} lies in no folder that you work in.`)
    },
    'fs:write': ({ sessionId, path, ...text }) =>
      sessions.access.write(sessionId, () => ({ digest: writeWorkspaceFile(resolveCwd(sessionId), path, text) })),
    'fs:follow': ({ sessionId }, { deviceId }) => followed.follow(deviceId, sessionId),
  })
  // An arrow, as `dispose` reads private fields and would fail if it were handed over without its
  // object.
  return { channels, probes: [largeRepositories], dispose: () => followed.dispose() }
}

/**
 * Read only when `openFiles` is called, so it may stand below it. A call while this module still
 * loads would fail.
 */
const largeRepositories: DoctorProbe = {
  id: 'large-repository',
  look() {
    const names = listUnwatchedFolders().join(', ')
    if (names === '') return { state: 'ok', detail: '' }
    const detail = `Too large to be watched: ${names}`
    return { state: 'unsupported', detail: localizedText(detail, 'doctor.unwatchedFolders', { names }) }
  },
}
