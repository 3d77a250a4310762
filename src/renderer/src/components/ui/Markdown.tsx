import { Check, Copy, Square, SquareCheck } from 'lucide-react'
import {
  createContext,
  memo,
  useContext,
  useEffect,
  useId,
  useState,
  type ComponentProps,
  type MouseEvent,
} from 'react'
import ReactMarkdown, { type Components, type ExtraProps } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { useTranslation } from '../../i18n/index.ts'
import { useIsFile } from './mentionedFiles.ts'
import { cn } from './cn.ts'
import { Icon } from './Icon.tsx'
import { IconButton } from './Button.tsx'
import { RenderErrorBoundary } from './RenderErrorBoundary.tsx'
import { useCopying } from './useCopying.ts'
import { useCodeColours } from './codeColours.tsx'
import { useDisclosure } from './Collapsible.tsx'
import { omitDetailTags } from './detailTags.ts'
import { openWebLink } from './openWebLink.ts'
import { findGrowingCode, splitMarkdown } from './splitMarkdown.ts'
import './markdown.css'

export interface MarkdownProps {
  children: string
  className?: string
  /** Gets the path of a file that the text names, with ":<line>" behind it where the text has one. */
  onOpenFile?: (path: string) => void
  /** Gets links that do not lead into the web. */
  onOpenDocumentLink?: (link: string) => void
  /** Answers a picture that the text names as a data address. Without it, pictures are links. */
  readPicture?: (address: string) => Promise<string>
  /** Shows what stands between `detalle` tags without the tags. */
  stripDetailTags?: boolean
  /** The text still grows: its end is not worth colouring yet. */
  streaming?: boolean
}

/**
 * Shows text that nobody vouches for: markup in it stays text, nothing is loaded for it, and its links never lead the
 * window away.
 */
export function Markdown({
  children,
  className,
  onOpenFile,
  onOpenDocumentLink,
  readPicture,
  stripDetailTags = false,
  streaming = false,
}: MarkdownProps) {
  const growing = streaming && children.length > LONG_TEXT ? findGrowingCode(children) : undefined
  const pieces = splitMarkdown(growing ? growing.before : children)
  return (
    <OpenFileContext value={onOpenFile}>
      <OpenLinkContext value={onOpenDocumentLink}>
        <ReadPictureContext value={readPicture}>
          <div className={cn('markdown', className)}>
            {pieces.map((piece, index) => (
              <Piece
                // oxlint-disable-next-line react/no-array-index-key -- pieces only ever follow one another
                key={index}
                text={piece}
                stripDetailTags={stripDetailTags}
                isGrowing={streaming && !growing && index === pieces.length - 1}
              />
            ))}
            {growing && <CodeView code={growing.code} language={growing.language} isGrowing />}
          </div>
        </ReadPictureContext>
      </OpenLinkContext>
    </OpenFileContext>
  )
}

/** In characters. The parser reads shorter ones between two pictures. */
const LONG_TEXT = 20_000

const OpenFileContext = createContext<MarkdownProps['onOpenFile']>(undefined)
const OpenLinkContext = createContext<MarkdownProps['onOpenDocumentLink']>(undefined)
const ReadPictureContext = createContext<MarkdownProps['readPicture']>(undefined)

interface PieceProps {
  text: string
  stripDetailTags: boolean
  isGrowing: boolean
}

const Piece = memo(function Piece({ text, stripDetailTags, isGrowing }: PieceProps) {
  const { t } = useTranslation()
  const id = useId()
  const bareText = <p className="whitespace-pre-wrap">{text}</p>
  if (nestsTooDeep.test(text)) return bareText
  return (
    <RenderErrorBoundary fallback={() => bareText}>
      <GrowingContext value={isGrowing}>
        <ReactMarkdown
          remarkPlugins={stripDetailTags ? withoutDetailTags : withDetailTags}
          remarkRehypeOptions={{
            // Every message numbers its footnotes from the beginning.
            clobberPrefix: id,
            footnoteLabel: t('chat.footnotes'),
            footnoteBackLabel: t('chat.footnoteBack'),
          }}
          components={components}
        >
          {text}
        </ReactMarkdown>
      </GrowingContext>
    </RenderErrorBoundary>
  )
})

/** Hundreds of quotes and lists within each other: reading them as such takes the parser seconds, or all of its stack. */
const nestsTooDeep = /^(?:[ \t>]|[-+*][ \t]|\d{1,9}[.)][ \t]){200,}(?:>|[-+*][ \t]|\d{1,9}[.)][ \t])/m

const GrowingContext = createContext(false)

const withDetailTags = [remarkGfm]
const withoutDetailTags = [remarkGfm, omitDetailTags]

const components: Components = {
  a: Link,
  code: Code,
  img: Picture,
  input: TaskMark,
  pre: CodeBlock,
  table: Table,
}

function Table({ children }: ComponentProps<'table'>) {
  const { t } = useTranslation()
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex, jsx-a11y/prefer-tag-over-role -- who has no mouse scrolls with the arrow keys
    <div role="group" aria-label={t('chat.table')} tabIndex={0} className="markdown-table focus-ring">
      <div>
        <table>{children}</table>
      </div>
    </div>
  )
}

/** The check mark of a task in a list. Markdown has no other fields. */
function TaskMark({ checked = false }: ComponentProps<'input'>) {
  const { t } = useTranslation()
  return (
    <Icon
      icon={checked ? SquareCheck : Square}
      label={checked ? t('chat.taskDone') : t('chat.taskOpen')}
      className={cn('mr-2 inline align-[-2px]', checked ? 'text-muted' : 'text-subtle')}
    />
  )
}

function Link({ id, href, 'aria-label': label, children }: ComponentProps<'a'>) {
  const onOpenDocumentLink = useContext(OpenLinkContext)
  // What is left of a link that may not be followed.
  if (!href) return children
  const open = (event: MouseEvent<HTMLAnchorElement>) => handleLinkClick(href, event, onOpenDocumentLink)
  const target = href.startsWith('#') ? undefined : href
  return (
    <a
      id={id}
      href={href}
      aria-label={label}
      title={target}
      onClick={open}
      // The right button is for menus.
      onAuxClick={(event) => event.button === 1 && open(event)}
      className="focus-ring"
    >
      {children}
    </a>
  )
}

/** An image itself would be loaded from wherever the text says. */
function Picture({ src, alt }: ComponentProps<'img'>) {
  const readPicture = useContext(ReadPictureContext)
  const address = typeof src === 'string' ? src : undefined
  const [dataUrl, setDataUrl] = useState<string>()
  useEffect(() => {
    let isCurrent = true
    if (address && readPicture) {
      readPicture(address).then(
        (url) => isCurrent && setDataUrl(url),
        // Without the picture, its link is shown.
        () => isCurrent && setDataUrl(undefined),
      )
    }
    return () => {
      isCurrent = false
    }
  }, [address, readPicture])
  return dataUrl ? <img src={dataUrl} alt={alt} className="max-w-full" /> : <Link href={address}>{alt || address}</Link>
}

const webLink = /^https?:\/\//i

/** Follows a link without leaving the page. */
function handleLinkClick(
  href: string,
  event: MouseEvent<HTMLAnchorElement>,
  onOpenDocumentLink?: (link: string) => void,
): void {
  // The page's own address says which session is open.
  event.preventDefault()
  if (href.startsWith('#')) showPlace(event.currentTarget, href.slice(1))
  else if (webLink.test(href)) void openWebLink(href)
  else onOpenDocumentLink?.(href)
}

/** Leads to a footnote, and back to where it belongs, or to a heading of the same text. */
function showPlace(link: Element, name: string): void {
  const text = link.closest('.markdown')!
  const note = text.querySelector<HTMLElement>(`#${CSS.escape(name)}`)
  const place = note ?? findHeading(text, name)
  if (!place) return
  if (place.tabIndex < 0) place.setAttribute('tabindex', '-1')
  place.focus({ preventScroll: true })
  place.scrollIntoView({ block: note ? 'nearest' : 'start' })
}

/** Programs agree on the letters and digits in the name of a heading, and on counting equal ones, but not on the signs between. */
function findHeading(text: Element, name: string): HTMLElement | undefined {
  const timesUsed = new Map<string, number>()
  return [...text.querySelectorAll<HTMLElement>('h1, h2, h3, h4, h5, h6')].find((heading) => {
    const base = withoutSigns(heading.textContent)
    const times = timesUsed.get(base) ?? 0
    timesUsed.set(base, times + 1)
    return withoutSigns(decodeName(name)) === `${base}${times || ''}`
  })
}

const withoutSigns = (text: string) => text.toLowerCase().replaceAll(/[^\p{L}\p{M}\p{N}]+/gu, '')

/** A name in a link has its letters beyond ASCII and its blanks as numbers. */
export function decodeName(name: string): string {
  try {
    return decodeURIComponent(name)
  } catch {
    return name
  }
}

const FILE_LINE_RE = /^[\p{L}\p{N}_./-]+\.[\p{L}\p{N}_]+(?::\d+)?$/u

/** Within a line. */
function Code({ children }: ComponentProps<'code'>) {
  const onOpenFile = useContext(OpenFileContext)
  const text = typeof children === 'string' ? children : ''
  const isFile = useIsFile(onOpenFile && FILE_LINE_RE.test(text) ? text : undefined)
  if (!onOpenFile || !isFile) return <code>{children}</code>
  return (
    <button type="button" className="focus-ring markdown-file" onClick={() => onOpenFile(text)}>
      <code>{text}</code>
    </button>
  )
}

const MAX_UNFOLDED_LINES = 30

function CodeBlock({ node }: ExtraProps) {
  return <CodeView {...readCode(node)} isGrowing={useContext(GrowingContext)} />
}

interface CodeViewProps {
  code: string
  language: string | undefined
  isGrowing: boolean
}

function CodeView({ code, language, isGrowing }: CodeViewProps) {
  const { t } = useTranslation()
  const lines = code.split('\n')
  const hidden = lines.length - 1 - MAX_UNFOLDED_LINES
  // How it begins is all that stays the same while it is written and when the stored transcript replaces it.
  const [isOpen, toggle] = useDisclosure(`code-${code.slice(0, 200)}`)
  const shown = isOpen || hidden <= 0 ? code : lines.slice(0, MAX_UNFOLDED_LINES).join('\n')
  const coloured = useCodeColours(shown, isGrowing ? undefined : language)
  return (
    <div className="group/copy my-3">
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- who has no mouse scrolls with the arrow keys */}
      <pre tabIndex={0} aria-label={t('chat.code')} className="markdown-code focus-ring">
        <code>{coloured}</code>
      </pre>
      <div className="flex h-6 items-center gap-3 pl-3 text-meta text-subtle">
        {language}
        {hidden > 0 && (
          <button
            type="button"
            aria-expanded={isOpen}
            onClick={toggle}
            className="focus-ring touch-target rounded-control text-muted hover:text-fg"
          >
            {isOpen ? t('chat.codeFold') : t('chat.codeMore', { count: hidden })}
          </button>
        )}
        <CopyTextButton className="ml-auto" getText={() => code} />
      </div>
    </div>
  )
}

function readCode(pre: ExtraProps['node']): Omit<CodeViewProps, 'isGrowing'> {
  const element = pre?.children[0]
  if (element?.type !== 'element') return { code: '', language: undefined }
  const [text] = element.children
  const classes = element.properties.className
  const marked = Array.isArray(classes) ? classes.map(String).find((name) => name.startsWith('language-')) : undefined
  return { code: text?.type === 'text' ? text.value : '', language: marked?.slice('language-'.length) }
}

/** Shows when its surroundings, marked with `group/copy`, are pointed at; without a mouse always. */
export function CopyTextButton({ getText, className }: { getText(): string; className?: string }) {
  const { t } = useTranslation()
  const { isCopied, copy } = useCopying(getText)
  return (
    <IconButton
      icon={isCopied ? Check : Copy}
      label={isCopied ? t('common.copied') : t('common.copy')}
      size="sm"
      onClick={copy}
      className={cn(
        'touch-target size-6 opacity-0 transition-opacity group-hover/copy:opacity-100 focus-visible:opacity-100 pointer-coarse:opacity-100',
        className,
      )}
    />
  )
}
