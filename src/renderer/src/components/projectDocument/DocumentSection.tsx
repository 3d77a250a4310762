/*
 * Shows one written section of a project's document and, in the same place, lets the person edit
 * it. The draft lives in a store that is looked up by project and section. DocumentSection asks
 * only whether a draft exists and shows either the text or SectionFields, which follows the draft
 * itself. The pencil or a press on the text opens the draft from the blocks now shown, and from
 * then on typing, adding, saving and cancelling all go through that one editor object.
 */
import type { DocumentBlock } from '@loomdesk/ipc/areas/project'
import { Pencil, Plus } from 'lucide-react'
import { useState, type KeyboardEvent, type MouseEvent } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { useStore } from '../../store/index.ts'
import { Markdown } from '../ui/Markdown.tsx'
import { Button, cn, Icon, IconButton, InlineError, takeFocus, Textarea } from '../ui/index.ts'
import { useCanWrite } from '../projects/useCanWrite.ts'
import { sectionEditorOf, type SectionEditor } from './sectionEditor.ts'
import { sectionId, type WrittenSection } from './sections.ts'

interface DocumentSectionProps {
  projectId: string
  section: WrittenSection
  /**
   * Shown as they are while reading, and handed to the editor as the starting text when editing
   * begins.
   */
  blocks: readonly DocumentBlock[]
  /** The block that a contribution is about. */
  focusedBlock: string | undefined
}

/** A section of the document, which is written where it is read. */
export function DocumentSection({ projectId, section, blocks, focusedBlock }: DocumentSectionProps) {
  const { t } = useTranslation()
  const canWrite = useCanWrite()
  // The draft is found by these two keys and is not held in this component. So a section can
  // already be in editing when it is first rendered, without edit having run here.
  const editor = sectionEditorOf(projectId, section)
  // Reduced to a boolean, so typing changes nothing for this component. Only SectionFields follows
  // the text of the draft.
  const isEditing = useStore(editor, (draft) => draft !== undefined)
  const name = t(`projectDocument.section.${section}`)
  // Only a section that was just opened takes the focus, not one that was left open before.
  const [hasEdited, setHasEdited] = useState(false)
  // Both calls are needed: the flag lets the first field take the focus once the draft makes the
  // fields appear. It is not set back, so when the draft goes away the pencil, mounted anew, takes
  // the focus in its turn and keyboard users stay in this section.
  const edit = () => {
    setHasEdited(true)
    editor.open(blocks)
  }
  // Looks at the ancestors of what was pressed too, so a press on bold text within a link still
  // counts as the link. Where the browser has no selection object, the comparison with false lets
  // the press open the editor.
  const editByPress = (event: MouseEvent) => {
    const isControl = (event.target as Element).closest('a, button, input, summary') !== null
    // Selecting text does not open the editor.
    if (canWrite && !isControl && getSelection()?.isCollapsed !== false) edit()
  }
  // The id and the tabIndex of -1 let the header's menu find this section and focus it. The
  // data-block attributes are what ProjectDocument searches for to scroll to a block. They exist
  // only while reading, so a section in editing has no block to scroll to or to highlight.
  return (
    <section tabIndex={-1} id={sectionId(section)} aria-label={name} className="group/section scroll-mt-4 outline-none">
      <div className="flex min-h-control items-center gap-1">
        <h3 className="font-semibold">{name}</h3>
        {!isEditing && canWrite && (
          <IconButton
            ref={hasEdited ? takeFocus : undefined}
            icon={Pencil}
            size="sm"
            label={t('projectDocument.edit', { section: name })}
            onClick={edit}
            className="opacity-0 group-hover/section:opacity-100 focus-visible:opacity-100 pointer-coarse:opacity-100"
          />
        )}
      </div>
      {isEditing ? (
        <SectionFields
          editor={editor}
          name={name}
          hint={t(`projectDocument.hint.${section}`)}
          hasParagraphs={section !== 'idea'}
          takesFocus={hasEdited}
        />
      ) : (
        // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- the button above does the same
        <div onClick={editByPress} className={cn('flex flex-col gap-2', canWrite && 'cursor-text')}>
          {blocks.length === 0 && <p className="text-subtle">{t(`projectDocument.hint.${section}`)}</p>}
          {blocks.map(({ id, text }) => (
            <div
              key={id}
              data-block={id}
              className={cn('-mx-2 rounded-control px-2', id === focusedBlock && 'bg-accent/10')}
            >
              <Markdown>{text}</Markdown>
            </div>
          ))}
        </div>
      )}
    </section>
  )
}

interface SectionFieldsProps {
  editor: SectionEditor
  name: string
  hint: string
  /** Otherwise it is one text. */
  hasParagraphs: boolean
  /**
   * True only if the draft was opened from this mounted section. It concerns the first row alone,
   * so a paragraph added later does not get the focus by it.
   */
  takesFocus: boolean
}

function SectionFields({ editor, name, hint, hasParagraphs, takesFocus }: SectionFieldsProps) {
  const { t } = useTranslation()
  const draft = useStore(editor)
  // The draft can be gone before the parent has stopped rendering these fields. The return stands
  // after both hooks, so their order stays the same.
  if (!draft) return null
  // An undefined theirs means there is nothing to compare with. An empty list still counts as
  // present: the notice then appears with its own wording for a text that the others have emptied.
  const { rows, isSaving, error, theirs } = draft
  // Listens on the wrapper, which the key events of all rows reach by bubbling. Enter alone stays
  // a line break in the text.
  const pressKey = (event: KeyboardEvent) => {
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) void editor.save()
  }
  // Rows are keyed and written by id, while their spoken number comes from the position: index 0
  // is paragraph 1. While saving, the fields are read-only and not disabled, so the focus stays
  // where it was.
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys of its fields
    <div onKeyDown={pressKey} className="mt-1 flex flex-col gap-2 text-interface">
      {rows.map(({ id, text }, index) => (
        <Textarea
          key={id}
          ref={takesFocus && index === 0 ? takeFocus : undefined}
          aria-label={hasParagraphs ? t('projectDocument.paragraph', { section: name, number: index + 1 }) : name}
          placeholder={hint}
          minRows={2}
          readOnly={isSaving}
          value={text}
          onChange={(event) => editor.write(id, event.target.value)}
          className="px-2 text-conversation"
        />
      ))}
      {error && <InlineError>{error}</InlineError>}
      {theirs && (
        <div className="border-l-2 border-warning pl-3">
          <p className="text-secondary text-pretty text-muted">
            {t(theirs.length > 0 ? 'projectDocument.theirs' : 'projectDocument.theirsEmpty')}
          </p>
          {theirs.map(({ id, text }) => (
            <Markdown key={id} className="mt-2">
              {text}
            </Markdown>
          ))}
        </div>
      )}
      <div className="flex flex-wrap gap-2">
        <Button size="sm" disabled={isSaving} onClick={() => void editor.save()}>
          {t('common.save')}
        </Button>
        <Button size="sm" variant="ghost" disabled={isSaving} onClick={editor.cancel}>
          {t('common.cancel')}
        </Button>
        {hasParagraphs && (
          <Button size="sm" variant="ghost" className="ml-auto" disabled={isSaving} onClick={() => editor.addRow()}>
            <Icon icon={Plus} size="sm" />
            {t('projectDocument.addParagraph')}
          </Button>
        )}
      </div>
    </div>
  )
}
