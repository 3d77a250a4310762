/*
 * Stands in for a web page inside the window: a canvas shows its pictures, and an invisible
 * textarea takes the keys. `showPage` connects both to the main process for as long as the view is
 * mounted. Events of the session start a copy to the clipboard or a choice of files, and a field
 * that the page reports opens as a control of its own on top.
 */
import type { BrowserTab, PageField } from '@loomdesk/ipc/areas/browser'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { getDroppedFilePath, invoke, onEvent } from '../../ipc/index.ts'
import { tellFailure, useConfigValue } from '../../store/index.ts'
import { cn } from '../ui/index.ts'
import { copyFromPage } from './copyFromPage.ts'
import { OpenField } from './OpenField.tsx'
import { showPage } from './pageSurface.ts'
import { isEmpty } from './sessionTabs.ts'

/** The page in view, which can be used as in any browser. */
export function PageView({ sessionId, tab }: { sessionId: string; tab: BrowserTab }) {
  const { t } = useTranslation()
  const [zoom] = useConfigValue('ui.zoom', 1)
  const [field, setField] = useState<PageField>()
  const place = useRef<HTMLDivElement>(null)
  const canvas = useRef<HTMLCanvasElement>(null)
  const keys = useRef<HTMLTextAreaElement>(null)
  // Taken apart into numbers because effects compare objects by identity. A new `fixedSize` with
  // the same numbers would otherwise start the surface again.
  const { width, height } = tab.fixedSize ?? {}

  // The function that `showPage` returns serves as the cleanup. A change of session, zoom or size
  // therefore ends the old surface before the next one starts. The refs are filled, as all three
  // elements are in each render.
  useEffect(
    () =>
      showPage({
        sessionId,
        place: place.current!,
        canvas: canvas.current!,
        keys: keys.current!,
        zoom,
        fixedSize: width !== undefined && height !== undefined ? { width, height } : undefined,
        onField: setField,
      }),
    [sessionId, zoom, width, height],
  )
  useEffect(
    () =>
      onEvent((event) => {
        // Events of other sessions arrive here too, and must not touch this page.
        if (event.sessionId !== sessionId) return
        if (event.kind === 'browser:copied') void tellFailure(copyFromPage(sessionId), t('browser.failed'))
        if (event.kind !== 'browser:fileChooser') return
        chooseFiles(sessionId, event.payload.isMultiple, t('browser.failed'))
      }),
    [sessionId, t],
  )

  return (
    <div ref={place} className="relative flex h-full items-start justify-center overflow-hidden bg-sunken">
      <canvas
        ref={canvas}
        // There are no pictures of an empty page, and the last one is of another tab.
        className={cn(
          'touch-none',
          width === undefined ? 'size-full' : 'max-h-full max-w-full',
          isEmpty(tab) && 'invisible',
        )}
      />
      <textarea
        ref={keys}
        data-autofocus={isEmpty(tab) ? undefined : true}
        aria-label={t('browser.page')}
        data-global-shortcuts-disabled
        autoCapitalize="off"
        autoComplete="off"
        spellCheck={false}
        className="absolute top-0 left-0 size-px resize-none overflow-hidden opacity-0"
      />
      {field && (
        <OpenField
          field={field}
          onFill={(value) => void tellFailure(invoke('browser:fillField', { sessionId, value }), t('browser.failed'))}
          onClose={() => {
            // Closing removes the control that may hold the focus. Giving it to the textarea lets
            // the next key reach the page again.
            setField(undefined)
            keys.current?.focus({ preventScroll: true })
          }}
        />
      )}
    </div>
  )
}

/**
 * Opens the system's file picker through an input that is never put into the document. Nothing is
 * sent before its change event.
 */
function chooseFiles(sessionId: string, isMultiple: boolean, failure: string): void {
  const input = document.createElement('input')
  input.type = 'file'
  input.multiple = isMultiple
  input.addEventListener('change', () => {
    void tellFailure(handFiles(sessionId, Array.from(input.files ?? [])), failure)
  })
  input.click()
}

/**
 * Sends paths and not contents. They keep the order of the files, and files without a path are
 * left out: if the second of three has none, the first and third go. With no path at all, an empty
 * list is still sent.
 */
async function handFiles(sessionId: string, files: readonly File[]): Promise<void> {
  const paths = await Promise.all(files.map(getDroppedFilePath))
  await invoke('browser:chooseFiles', { sessionId, paths: paths.filter((path) => path !== undefined) })
}
