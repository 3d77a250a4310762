import type { DocumentLibrary } from '@loomdesk/ipc/areas/documents'
import { ArrowLeft, Download, Ellipsis, FolderOpen, ImageUpscale, Pencil, Undo2, WandSparkles } from 'lucide-react'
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
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
  IconButton,
  saveFile,
} from '../ui/index.ts'
import { useFocusOnShow } from '../ui/useFocusOnShow.ts'
import { ChangePictureDialog } from './ChangePictureDialog.tsx'
import { findKind } from './documentKind.ts'
import { documentLibrarySource, type DocumentSource, toBytes } from './documentSource.ts'
import { followLibrary } from './libraries.ts'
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

interface KindOfPanelProps extends DocumentPanelProps {
  source: DocumentSource
}

/** One document: to be read, and where its format allows it to be changed. */
export function DocumentPanel(props: DocumentPanelProps) {
  const { library, path } = props
  const source = useMemo(() => documentLibrarySource(library, path), [library, path])
  const kind = findKind(path)
  if (kind === 'spreadsheet') return <SheetsPanel {...props} source={source} />
  if (kind === 'pdf' || kind === 'word') {
    const View = kind === 'pdf' ? PdfView : WordView
    return (
      <Framed {...props} source={source}>
        <View library={library} source={source} />
      </Framed>
    )
  }
  return <TextPanel {...props} source={source} readAs={kind === 'markdown' || kind === 'html' ? kind : undefined} />
}

interface FramedProps extends KindOfPanelProps {
  /** What is done often with this kind of document. */
  tools?: ReactNode
  /** What is done rarely. */
  menu?: ReactNode
  children: ReactNode
}

function Framed({ path, source, onBack, tools, menu, children }: FramedProps) {
  const { t } = useTranslation()
  const { name } = splitPath(path)
  const view = useFocusOnShow()
  const download = async () => {
    const content = await source.readBinary()
    saveFile(name, toBytes(content), content.mime)
  }
  return (
    <div ref={view} className="flex h-full flex-col">
      <header className="flex h-9 shrink-0 items-center gap-1 pr-2 pl-1.5 pointer-coarse:h-12">
        <IconButton icon={ArrowLeft} label={t('documents.all')} onClick={onBack} />
        <h2 tabIndex={-1} title={path} className="min-w-0 flex-1 truncate font-medium outline-none">
          {name}
        </h2>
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
            {!isRemoteClient && (
              <DropdownMenuItem
                icon={FolderOpen}
                onSelect={() => void tellFailure(source.reveal(), t('documents.notRevealed'))}
              >
                {t('documents.reveal')}
              </DropdownMenuItem>
            )}
          </DropdownMenuContent>
        </DropdownMenu>
      </header>
      <div className="min-h-0 flex-1">{children}</div>
    </div>
  )
}

function SheetsPanel(props: KindOfPanelProps) {
  const { library, source } = props
  const { t } = useTranslation()
  const workbook = useMemo(() => workbookOf(source), [source])
  const isUnsaved = useStore(workbook, (state) => state.kind === 'sheets' && state.edits.size > 0)
  const isReadOnly = useStore(workbook, (state) => state.kind !== 'sheets' || state.isReadOnly)
  useEffect(() => {
    if (workbook.getState().kind !== 'reading') void workbook.refresh()
    return followLibrary(library, () => void workbook.refresh())
  }, [library, workbook])
  useSaving(isReadOnly ? undefined : workbook)
  const tools = !isReadOnly && (
    <>
      <IconButton
        icon={Undo2}
        label={t('files.undo')}
        // The keyboards of phones have no key for it.
        className="hidden pointer-coarse:inline-flex"
        onClick={() => workbook.undo()}
      />
      <CommandIconButton command="saveFile" disabled={!isUnsaved} />
    </>
  )
  return (
    <Framed {...props} tools={tools}>
      <SpreadsheetEditor source={source} />
    </Framed>
  )
}

function TextPanel(props: KindOfPanelProps & { readAs: 'markdown' | 'html' | undefined }) {
  const { library, path, source, readAs, onOpen, onBack } = props
  const { t } = useTranslation()
  const { ask, openDialog } = useWorkbench()
  const document = openText(source)
  const reading = useRef<HTMLDivElement>(null)
  const [isEditing, setEditing] = useState(false)
  const [wasBlank, setBlank] = useState(false)
  const kind = useStore(document, (state) => state.kind)
  const isWritable = useStore(document, (state) => state.kind === 'text' && !state.isReadOnly)
  const isUnsaved = useStore(document, (state) => state.kind === 'text' && state.isUnsaved)
  useEffect(() => {
    if (document.getState().kind !== 'reading') void document.refresh()
    return followLibrary(library, () => void document.refresh())
  }, [library, document])
  const isBlank = useStore(document, (state) => state.kind === 'text' && !state.isReadOnly && state.saved.length === 0)
  useSaving(isWritable ? document : undefined)
  // There is nothing to read in it yet.
  if (isBlank && !wasBlank) {
    setBlank(true)
    setEditing(true)
  }

  const readPicture = useCallback((picture: string) => documentLibrarySource(library, picture).readPicture(), [library])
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
  const format = async () => {
    await document.withEditor((editor) => editor.rewrite(formatLoomDoc))
    await document.save()
  }
  const close = () => {
    forgetDocument(source.owner, path)
    onBack()
  }
  const saveAs = async () => {
    const target = await ask({ title: t('documents.saveAs'), label: t('documents.saveAsPrompt'), initialValue: path })
    if (!target) return
    await document.copyTo(documentLibrarySource(library, target))
    forgetDocument(source.owner, path)
    onOpen(target)
  }
  const tools = isWritable && (
    <>
      <IconButton
        icon={Undo2}
        label={t('files.undo')}
        // The keyboards of phones have no key for it.
        className="hidden pointer-coarse:inline-flex"
        onClick={() => void document.withEditor((editor) => editor.undo())}
      />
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
  const menu = (
    <>
      {readAs === 'markdown' && isWritable && (
        <DropdownMenuItem icon={WandSparkles} disabled={isUnsaved} onSelect={() => void format()}>
          {t('documents.format')}
        </DropdownMenuItem>
      )}
      {kind === 'image' && (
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
        onSaveAs={() => void tellFailure(saveAs(), t('documents.notCreated'))}
      />
    </Framed>
  )
}

/** The window's command for saving acts on it as long as it is shown. */
function useSaving(document: { save(): Promise<void> } | undefined): void {
  useEffect(() => {
    if (!document) return undefined
    savingOfShown.set(() => document.save())
    return () => savingOfShown.set(undefined)
  }, [document])
}
