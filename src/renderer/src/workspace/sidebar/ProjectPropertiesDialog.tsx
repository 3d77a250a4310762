/*
 * Edits the title, color and icon of a project in a modal form. All three are held as local
 * drafts, so cancelling simply closes the dialog and drops them. On submit they part ways: the
 * title goes to onRename, while color and icon are written to the arrangement under the project
 * id. The icon picker is a popover with a search, and it previews the icon under the pointer on
 * its trigger button before anything is chosen.
 */
import type { ProjectSummary } from '@loomdesk/ipc/areas/project'
import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { namePhase, PhaseDot } from '../../components/projects/index.ts'
import {
  PROJECT_ICON_CATEGORIES,
  PROJECT_ICONS,
  type ProjectIconOption,
} from '../../components/projects/projectIcons.ts'
import {
  Button,
  cn,
  Field,
  Icon,
  Input,
  Modal,
  Popover,
  PopoverContent,
  PopoverTrigger,
  SearchInput,
} from '../../components/ui/index.ts'
import type { DialogProps } from '../../contributions/index.ts'
import { i18n, useTranslation } from '../../i18n/index.ts'
import { matchesSearch } from '../../i18n/search.ts'
import { ColorSwatchPicker } from './ColorSwatchPicker.tsx'
import { useArrangement } from './useArrangement.ts'

/**
 * Looked up once when the module loads. The assertion relies on PROJECT_ICONS containing this id;
 * if the entry were renamed, usualIcon would be undefined and the fallback below would fail with
 * it.
 */
const usualIcon = PROJECT_ICONS.find(({ id }) => id === 'folder-kanban')!
/**
 * A project without a stored icon, or with an id that is no longer in the list, gets the usual
 * icon.
 */
const findIcon = (iconId: string | undefined) => PROJECT_ICONS.find(({ id }) => id === iconId) ?? usualIcon
/**
 * Reads the language at each call, so labels follow a change at the next render. Any language
 * other than es gets the English label.
 */
const labelOf = ({ en, es }: ProjectIconOption) => (i18n.language === 'es' ? es : en)

interface ProjectPropertiesDialogProps extends DialogProps {
  project: ProjectSummary
  /**
   * Called with the trimmed title, and only when it is neither empty nor the same as before.
   */
  onRename(title: string): void
}

/** The name of a project, which all of its people see, and how it looks in the person's own sidebar. */
export function ProjectPropertiesDialog({ project, onRename, onClose }: ProjectPropertiesDialogProps) {
  const { t } = useTranslation()
  const { projectProperties, setProjectProperties } = useArrangement()
  // Undefined for a project whose look was never changed, hence the optional access below.
  const stored = projectProperties[project.id]
  // The drafts take their starting values at mount. A project renamed elsewhere while the dialog
  // is open does not overwrite what is being typed.
  const [title, setTitle] = useState(project.title)
  const [color, setColor] = useState(stored?.color)
  const [icon, setIcon] = useState(() => findIcon(stored?.icon))
  return (
    <Modal
      open
      onOpenChange={onClose}
      title={t('project.properties')}
      description={
        <span className="flex items-center gap-1.5">
          <PhaseDot phase={project.phase} /> {namePhase('projectDocument.phase', project.phase)}
        </span>
      }
      footer={
        <>
          <Button variant="secondary" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" form="project-properties">
            {t('common.save')}
          </Button>
        </>
      }
    >
      <form
        id="project-properties"
        className="flex flex-col gap-4"
        onSubmit={(event) => {
          // Keeps the browser from submitting the form and reloading the page. The save button
          // sits in the footer outside the form and reaches it through the id project-properties,
          // so pressing Enter in the title field and clicking the button both end up here.
          event.preventDefault()
          // An empty title is not an error: the old one stays and the look is still saved. With
          // the title Atlas, typing Atlas and a trailing space trims back to Atlas, so no rename
          // is sent.
          const name = title.trim()
          if (name && name !== project.title) onRename(name)
          // The usual icon is stored as undefined, which findIcon turns back into the usual one on
          // the next opening. Comparing by reference works because every option comes from the
          // same PROJECT_ICONS list.
          setProjectProperties(project.id, { color, icon: icon === usualIcon ? undefined : icon.id })
          onClose()
        }}
      >
        <Field label={t('project.title')}>
          <Input data-autofocus value={title} onChange={(event) => setTitle(event.target.value)} />
        </Field>
        <fieldset>
          <legend className="mb-1.5 font-medium">{t('sidebar.folderColor')}</legend>
          <ColorSwatchPicker value={color} onChange={setColor} />
        </fieldset>
        <IconPicker value={icon} color={color} onChange={setIcon} />
      </form>
    </Modal>
  )
}

interface IconPickerProps {
  value: ProjectIconOption
  color: string | undefined
  onChange(option: ProjectIconOption): void
}

function IconPicker({ value, color, onChange }: IconPickerProps) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const [search, setSearch] = useState('')
  // The option under the pointer, or undefined when there is none. It affects the preview alone;
  // the chosen value changes on a click.
  const [pointedAt, setPointedAt] = useState<ProjectIconOption>()
  const shown = pointedAt ?? value
  // Searches the English and the Spanish label whatever the current language is, so either word
  // finds the icon.
  const found = PROJECT_ICONS.filter(({ en, es }) => matchesSearch(search, en, es))
  return (
    <fieldset>
      <legend className="mb-1.5 font-medium">{t('project.icon')}</legend>
      <Popover
        open={isOpen}
        onOpenChange={(open) => {
          // Runs for opening as well as closing, so that opening from the trigger starts with the
          // full list and no leftover preview, even after a pick that closed the popover through
          // setOpen alone.
          setOpen(open)
          setSearch('')
          setPointedAt(undefined)
        }}
      >
        <PopoverTrigger asChild>
          <Button variant="secondary">
            <span style={{ color }} className="flex">
              <Icon icon={shown.icon} />
            </span>
            {labelOf(shown)}
            <Icon icon={ChevronDown} size="sm" className="text-subtle" />
          </Button>
        </PopoverTrigger>
        <PopoverContent aria-label={t('project.icon')}>
          <SearchInput
            label={t('project.searchIcon')}
            value={search}
            onChange={(event) => setSearch(event.target.value)}
          />
          {PROJECT_ICON_CATEGORIES.map((category) => {
            // A category without a match yields false and disappears along with its heading. The
            // message for no icon appears when found as a whole is empty.
            const options = found.filter((option) => option.category === category)
            return (
              options.length > 0 && (
                <fieldset key={category} className="mt-3">
                  <legend className="mb-1 text-secondary text-muted">{t(`project.iconCategory.${category}`)}</legend>
                  <div className="flex flex-wrap gap-1" style={{ color }}>
                    {options.map((option) => (
                      <button
                        key={option.id}
                        type="button"
                        title={labelOf(option)}
                        aria-label={labelOf(option)}
                        aria-pressed={option === value}
                        onPointerEnter={() => setPointedAt(option)}
                        onPointerLeave={() => setPointedAt(undefined)}
                        onClick={() => {
                          // Reports the choice to the dialog, where it remains a draft until the
                          // form is submitted.
                          onChange(option)
                          setOpen(false)
                        }}
                        className={cn(
                          'focus-ring grid size-control place-items-center rounded-control hover:bg-fg/8',
                          option === value && 'bg-fg/10',
                        )}
                      >
                        <Icon icon={option.icon} />
                      </button>
                    ))}
                  </div>
                </fieldset>
              )
            )
          })}
          {found.length === 0 && <p className="mt-3 text-muted">{t('project.noIcon')}</p>}
        </PopoverContent>
      </Popover>
    </fieldset>
  )
}
