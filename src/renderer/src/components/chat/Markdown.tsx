import { Check, Copy, Square, SquareCheck } from 'lucide-react'
import { createContext, memo, useContext, useRef, useState, type ComponentProps, type MouseEvent } from 'react'
import ReactMarkdown, { type Components, type ExtraProps } from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { i18n, useTranslation } from '../../i18n/index.ts'
import { invoke, isRemoteClient } from '../../ipc/index.ts'
import { cn, Icon, IconButton, pushToast, tellFailure } from '../ui/index.ts'
import { useCodeColours } from './codeColours.ts'
import { omitDetailTags } from './detailTags.ts'
import { splitMarkdown } from './splitMarkdown.ts'
import './markdown.css'

export interface MarkdownProps {
  children: string
  className?: string
  /** Gets the path of a file that the text names, with ":<line>" behind it where the text has one. */
  onOpenFile?: (path: string) => void
  /** Gets links that do not lead into the web. */
  onOpenDocumentLink?: (link: string) => void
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
  stripDetailTags = false,
  streaming = false,
}: MarkdownProps) {
  const pieces = splitMarkdown(children)
  return (
    <OpenFileContext value={onOpenFile}>
      <OpenLinkContext value={onOpenDocumentLink}>
        <div className={cn('markdown', className)}>
          {pieces.map((piece, index) => (
            <Piece
              // oxlint-disable-next-line react/no-array-index-key -- pieces only ever follow one another
              key={index}
              text={piece}
              stripDetailTags={stripDetailTags}
              isGrowing={streaming && index === pieces.length - 1}
            />
          ))}
        </div>
      </OpenLinkContext>
    </OpenFileContext>
  )
}

const OpenFileContext = createContext<MarkdownProps['onOpenFile']>(undefined)
const OpenLinkContext = createContext<MarkdownProps['onOpenDocumentLink']>(undefined)

interface PieceProps {
  text: string
  stripDetailTags: boolean
  isGrowing: boolean
}

const Piece = memo(function Piece({ text, stripDetailTags, isGrowing }: PieceProps) {
  const codeColours = useCodeColours(!isGrowing && /`{3}|~{3}/.test(text))
  return (
    <ReactMarkdown
      remarkPlugins={stripDetailTags ? withoutDetailTags : withDetailTags}
      rehypePlugins={codeColours}
      components={components}
    >
      {text}
    </ReactMarkdown>
  )
})

const withDetailTags = [remarkGfm]
const withoutDetailTags = [remarkGfm, omitDetailTags]

const components: Components = {
  a: Link,
  code: Code,
  // An image would be loaded from wherever the text says.
  img: ({ src, alt }) => <Link href={typeof src === 'string' ? src : undefined}>{alt || src}</Link>,
  input: TaskMark,
  pre: CodeBlock,
  table: ({ children }) => (
    <div className="markdown-table">
      <table>{children}</table>
    </div>
  ),
}

/** Of a list of tasks, the only fields that markdown has. */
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

function Link({ href, children }: ComponentProps<'a'> & ExtraProps) {
  const onOpenDocumentLink = useContext(OpenLinkContext)
  // What is left of a link that may not be followed.
  if (!href) return children
  const open = (event: MouseEvent) => handleLinkClick(href, event, onOpenDocumentLink)
  return (
    <a href={href} title={href} onClick={open} onAuxClick={open} className="focus-ring">
      {children}
    </a>
  )
}

const webLink = /^https?:\/\//i

/** Follows a link without leaving the page. */
function handleLinkClick(
  href: string | undefined,
  event: Pick<MouseEvent, 'preventDefault'>,
  onOpenDocumentLink?: (link: string) => void,
): void {
  if (!href || href.startsWith('#')) return
  event.preventDefault()
  if (webLink.test(href)) void openWebLink(href)
  else onOpenDocumentLink?.(href)
}

/** Answers whether the person's browser has the page. A failure is told. */
export async function openWebLink(url: string): Promise<boolean> {
  if (isRemoteClient) {
    window.open(url, '_blank', 'noopener,noreferrer')
    return true
  }
  try {
    await invoke('system:openExternal', { url })
    return true
  } catch {
    pushToast({ title: i18n.t('chat.linkOpenFailedTitle'), description: i18n.t('chat.linkOpenFailedBody', { url }) })
    return false
  }
}

const FILE_LINE_RE = /^[\w./-]+\.\w+(?::\d+)?$/

function Code({ className, children }: ComponentProps<'code'>) {
  const onOpenFile = useContext(OpenFileContext)
  const text = typeof children === 'string' ? children : ''
  if (!onOpenFile || className || !FILE_LINE_RE.test(text)) {
    return <code className={className}>{children}</code>
  }
  return (
    <button type="button" className="focus-ring markdown-file" onClick={() => onOpenFile(text)}>
      <code>{text}</code>
    </button>
  )
}

function CodeBlock({ node, children }: ComponentProps<'pre'> & ExtraProps) {
  const block = useRef<HTMLPreElement>(null)
  const { t } = useTranslation()
  return (
    <div className="group/copy my-3">
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- who has no mouse scrolls with the arrow keys */}
      <pre ref={block} tabIndex={0} aria-label={t('chat.code')} className="markdown-code focus-ring">
        {children}
      </pre>
      <div className="flex h-6 items-center justify-between pl-3 text-meta text-subtle">
        {languageOf(node)}
        <CopyTextButton className="ml-auto" getText={() => block.current?.textContent ?? ''} />
      </div>
    </div>
  )
}

function languageOf(pre: ExtraProps['node']): string | undefined {
  const code = pre?.children[0]
  const classes = code?.type === 'element' ? code.properties.className : undefined
  const marked = Array.isArray(classes) ? classes.map(String).find((name) => name.startsWith('language-')) : undefined
  return marked?.slice('language-'.length)
}

/** Shows when its surroundings, marked with `group/copy`, are pointed at; without a mouse always. */
export function CopyTextButton({ getText, className }: { getText(): string; className?: string }) {
  const { t } = useTranslation()
  const [isCopied, setCopied] = useState(false)
  const copy = async () => {
    await navigator.clipboard.writeText(getText())
    setCopied(true)
  }
  return (
    <IconButton
      icon={isCopied ? Check : Copy}
      label={isCopied ? t('common.copied') : t('common.copy')}
      size="sm"
      onClick={() => void tellFailure(copy(), t('chat.copyFailed'))}
      className={cn(
        'touch-target size-6 opacity-0 transition-opacity group-hover/copy:opacity-100 focus-visible:opacity-100 pointer-coarse:opacity-100',
        className,
      )}
    />
  )
}
