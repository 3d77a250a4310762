/*
 * Picks the panel that fits a document's format and puts it in a common frame with a title, tools
 * and a menu. A library and path are first turned into a source, and from there on the panels work
 * with the source alone, so documents that belong to no library can be shown too. Spreadsheets and
 * texts keep their content and unsaved edits in shared stores, which are refreshed when the panel
 * appears and when the source reports a change. While such a document can be written, it is also
 * registered as the target of the window's save command.
 */
import type { DocumentLibrary } from '@loomdesk/ipc/areas/documents'
import { Download, Ellipsis, FolderOpen, ImageUpscale, Pencil, WandSparkles } from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { formatLoomDoc } from '../../../../shared/loomDoc.ts'
import { CommandIconButton } from '../../contributions/CommandControls.tsx'
import { lazyPiece, useWorkbench } from '../../contributions/index.ts'
import { useTranslation } from '../../i18n/index.ts'
import { isRemoteClient } from '../../ipc/index.ts'
import { tellFailure, useStore } from '../../store/index.ts'
import { forgetDocument, openDocument as openText } from '../files/fileDocuments.ts'
import { splitPath } from '../files/filePath.ts'
import { focusText } from '../files/focusFile.ts'
import { savingOfShown } from '../files/openFiles.ts'
import { UndoButton } from '../files/UndoButton.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  IconButton,
  saveFile,
} from '../ui/index.ts'
import { decodeBase64 } from '../ui/base64.ts'
import { ChangePictureDialog } from './ChangePictureDialog.tsx'
import { findKind } from './documentKind.ts'
import { documentLibrarySource, type DocumentSource, followSource } from './documentSource.ts'
import { PanelPage } from './PanelPage.tsx'
import { SpreadsheetEditor } from './SpreadsheetEditor.tsx'
import { TextDocument } from './TextDocument.tsx'
import { WordView } from './WordView.tsx'
import { workbookOf } from './workbook.ts'

// It brings a library that is larger than the rest of the window.
const PdfView = lazyPiece(async () => (await import('./PdfView.tsx')).PdfView)

interface DocumentPanelProps {
  library: DocumentLibrary
  path: string
  /** Shows another document of the library in its place. */
  onOpen(path: string): void
  /** Leads to all documents. */
  onBack(): void
}

/** A document of a library. */
export function DocumentPanel({ library, path, ...rest }: DocumentPanelProps) {
  // Kept between renders because the workbook and the effects below depend on the identity of the
  // source. A new one each time would make them subscribe again on every render.
  const source = useMemo(() => documentLibrarySource(library, path), [library, path])
  return <SourcePanel source={source} {...rest} />
}

interface SourcePanelProps extends Omit<DocumentPanelProps, 'library' | 'path' | 'onOpen'> {
  source: DocumentSource
  /** Shows another document of its library in its place. */
  onOpen?(path: string): void
}

/** One document: to be read, and where its format allows it to be changed. */
export function SourcePanel(props: SourcePanelProps) {
  const { source } = props
  // Decided by the path, before anything is read. Each kind has a component of its own, so their
  // different hooks never mix in one component.
  const kind = findKind(source.path)
  if (kind === 'spreadsheet') return <SheetsPanel {...props} />
  if (kind === 'pdf' || kind === 'word') {
    const View = kind === 'pdf' ? PdfView : WordView
    return (
      <Framed {...props}>
        <View source={source} />
      </Framed>
    )
  }
  // All remaining kinds land here, pictures included. Only markdown and HTML have a reading view;
  // for others the value is undefined.
  return <TextPanel {...props} readAs={kind === 'markdown' || kind === 'html' ? kind : undefined} />
}

interface FramedProps extends SourcePanelProps {
  /** What is done often with this kind of document. */
  tools?: ReactNode
  /** What is done rarely. */
  menu?: ReactNode
  children: ReactNode
}

/**
 * The caller's menu items come before download and reveal. Revealing needs both a local client and
 * a source that supports it.
 */
function Framed({ source, onBack, tools, menu, children }: FramedProps) {
  const { t } = useTranslation()
  const { path, reveal } = source
  const { name } = splitPath(path)
  // The content arrives as base64 text and is decoded before it is saved. A failure in either step
  // rejects the promise, which the menu item passes on to be told to the person.
  const download = async () => {
    const content = await source.readBinary()
    await saveFile(name, decodeBase64(content.contentBase64), content.mime)
  }
  return (
    <PanelPage
      title={name}
      hint={path}
      onBack={onBack}
      tools={
        <>
          {tools}
          <DropdownMenu>
            <DropdownMenuTrigger asChild>
              <IconButton icon={Ellipsis} label={t('documents.more')} />
            </DropdownMenuTrigger>
            <DropdownMenuContent align="end">
              {menu}
              <DropdownMenuItem
                icon={Download}
                onSelect={() => void tellFailure(download(), t('documents.notDownloaded'))}
              >
                {t('documents.download')}
              </DropdownMenuItem>
              {!isRemoteClient && reveal && (
                <DropdownMenuItem
                  icon={FolderOpen}
                  onSelect={() => void tellFailure(reveal(), t('documents.notRevealed'))}
                >
                  {t('documents.reveal')}
                </DropdownMenuItem>
              )}
            </DropdownMenuContent>
          </DropdownMenu>
        </>
      }
    >
      <div className="min-h-0 flex-1">{children}</div>
    </PanelPage>
  )
}

function SheetsPanel(props: SourcePanelProps) {
  const { source } = props
  const workbook = useMemo(() => workbookOf(source), [source])
  const isUnsaved = useStore(workbook, (state) => state.kind === 'sheets' && state.edits.size > 0)
  // Anything that is not yet, or cannot be, shown as sheets counts as read-only, so the tools and
  // the save command are absent until the workbook has been read.
  const isReadOnly = useStore(workbook, (state) => state.kind !== 'sheets' || state.isReadOnly)
  useEffect(() => {
    // A workbook that is still being read needs no second request. One that was read earlier is
    // refreshed, since its file may have changed in the meantime.
    if (workbook.getState().kind !== 'reading') void workbook.refresh()
    return followSource(source, () => void workbook.refresh())
  }, [source, workbook])
  // Passing undefined takes the workbook off the save command when it cannot be written.
  useSaving(isReadOnly ? undefined : workbook)
  const tools = !isReadOnly && (
    <>
      <UndoButton onUndo={() => workbook.undo()} />
      <CommandIconButton command="saveFile" disabled={!isUnsaved} />
    </>
  )
  return (
    <Framed {...props} tools={tools}>
      <SpreadsheetEditor source={source} />
    </Framed>
  )
}

/**
 * Holds the switch between reading and editing for a text, along with the actions that need its
 * editor. Pictures pass through here as well and are told apart by the state of the opened
 * document, not by the path.
 */
function TextPanel(props: SourcePanelProps & { readAs: 'markdown' | 'html' | undefined }) {
  const { source, readAs, onOpen = () => {}, onBack } = props
  const { library, path } = source
  const { t } = useTranslation()
  const { ask, openDialog } = useWorkbench()
  // Runs on each render and is a dependency of the effect below, so it relies on getting the same
  // document back for the same source.
  const document = openText(source)
  const reading = useRef<HTMLDivElement>(null)
  const [isEditing, setEditing] = useState(false)
  // Undefined until the first text has arrived. After that it is not set again, which makes the
  // decision below a single one.
  const [wasBlank, setBlank] = useState<boolean>()
  const kind = useStore(document, (state) => state.kind)
  const isWritable = useStore(document, (state) => state.kind === 'text' && !state.isReadOnly)
  const isUnsaved = useStore(document, (state) => state.kind === 'text' && state.isUnsaved)
  useEffect(() => {
    if (document.getState().kind !== 'reading') void document.refresh()
    return followSource(source, () => void document.refresh())
  }, [source, document])
  // Undefined means there is no text to judge yet. A read-only text gives false even when it is
  // empty, because there would be nothing to write in it.
  const isBlank = useStore(document, (state) =>
    state.kind === 'text' ? !state.isReadOnly && state.saved.length === 0 : undefined,
  )
  useSaving(isWritable ? document : undefined)
  // An empty document opens for writing. Only its first reading counts: programs may empty a file before they write it.
  if (wasBlank === undefined && isBlank !== undefined) {
    // Setting state during render makes React render again at once, before the reading view is
    // shown. The check for undefined keeps this from repeating.
    setBlank(isBlank)
    setEditing(isBlank)
  }

  // Its identity changes only with the library, so the text view can depend on it without loading
  // its pictures again on each render.
  const readPicture = useCallback(
    async (picture: string) => {
      if (!library) throw new Error('There are no pictures beside it.')
      return documentLibrarySource(library, picture).readPicture()
    },
    [library],
  )
  // Takes a function instead of a number because the count of lines is known only from the editor,
  // once there is one. A caller with a fixed line ignores the argument.
  const edit = (findLine: (lines: number) => number) => {
    setEditing(true)
    void document.withEditor((editor) => editor.reveal(findLine(editor.text.lines)))
    focusText(document)
  }
  const toggleEditing = () => {
    const { scrollTop = 0, scrollHeight = 1 } = reading.current ?? {}
    if (isEditing) setEditing(false)
    // The text goes on where the person was reading.
    else edit((lines) => Math.round((scrollTop / scrollHeight) * lines) + 1)
  }
  // The menu item is disabled while there are unsaved edits, so the save at the end writes the new
  // formatting and not half-finished work along with it.
  const format = async () => {
    await document.withEditor((editor) => editor.rewrite(formatLoomDoc))
    await document.save()
  }
  // Forgets the opened document before leaving, so its state is not found again under this owner
  // and path.
  const close = () => {
    forgetDocument(source.owner, path)
    onBack()
  }
  // An empty or cancelled answer ends it without a change. The parameter is the library already
  // checked by the caller, since a source may have none.
  const saveAs = async (library: DocumentLibrary) => {
    const target = await ask({ title: t('documents.saveAs'), label: t('documents.saveAsPrompt'), initialValue: path })
    if (!target) return
    // The copy must succeed before the old document is forgotten. If it fails, the lines after it
    // are skipped and the text with its edits stays open.
    await document.copyTo(documentLibrarySource(library, target))
    forgetDocument(source.owner, path)
    onOpen(target)
  }
  // The pencil appears only where there is a reading view to switch from. Other texts are shown
  // without one.
  const tools = isWritable && (
    <>
      <UndoButton onUndo={() => void document.withEditor((editor) => editor.undo())} />
      {readAs && (
        <IconButton
          icon={Pencil}
          label={t('documents.edit')}
          aria-pressed={isEditing}
          className="aria-pressed:bg-fg/10 aria-pressed:text-fg"
          onClick={toggleEditing}
        />
      )}
      <CommandIconButton command="saveFile" disabled={!isUnsaved} />
    </>
  )
  // Formatting is for writable markdown, and changing a picture needs a library to write the copy
  // into. The copy is opened in place of the original once it exists.
  const menu = (
    <>
      {readAs === 'markdown' && isWritable && (
        <DropdownMenuItem icon={WandSparkles} disabled={isUnsaved} onSelect={() => void format()}>
          {t('documents.format')}
        </DropdownMenuItem>
      )}
      {kind === 'image' && library && (
        <DropdownMenuItem
          asks
          icon={ImageUpscale}
          onSelect={() => openDialog(ChangePictureDialog, { library, path, onCreated: onOpen })}
        >
          {t('documents.transform')}
        </DropdownMenuItem>
      )}
    </>
  )
  return (
    <Framed {...props} tools={tools} menu={menu}>
      <TextDocument
        {...{ document, path, reading, onOpen, readPicture }}
        readAs={isEditing ? undefined : readAs}
        onShowLine={(line) => edit(() => line)}
        onClose={close}
        onSaveAs={library && (() => void tellFailure(saveAs(library), t('documents.notCreated')))}
      />
    </Framed>
  )
}

/** The window's command for saving acts on it as long as it is shown. */
function useSaving(document: { save(): Promise<void> } | undefined): void {
  // There is one slot for the whole window. React runs the cleanup for the old document before the
  // effect for the new one, so the slot ends up with the new document and is empty once nothing
  // can be saved.
  useEffect(() => {
    if (!document) return undefined
    savingOfShown.set(() => document.save())
    return () => savingOfShown.set(undefined)
  }, [document])
}
