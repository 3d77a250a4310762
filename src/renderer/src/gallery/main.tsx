// First, since modules look for the main process as soon as they are loaded.
import { bridge } from '../../../../test/support/bridge.ts'
import { createRoot } from 'react-dom/client'
import { AuthProvider } from '../components/account/index.ts'
import { AppStoreProvider } from '../components/sessions/index.ts'
import {
  applyAppearance,
  installFocusSourceTracking,
  SegmentedControl,
  ToastHost,
  useTheme,
} from '../components/ui/index.ts'
import '../contributions/all.ts'
import { WorkbenchContext, type Workbench } from '../contributions/index.ts'
import { i18n, languages, setLanguage, useTranslation, type Language } from '../i18n/index.ts'
import { galleries } from './galleries.ts'
import '../styles/index.css'

// Set before the first render, since components may ask as soon as they are mounted. The answers
// of all galleries are set, also of those that `only` leaves out.
for (const { answers } of galleries) if (answers) bridge.answer(answers)

/** With `?only=Buttons,Menus` in the address, the page is there at once. */
const wanted = new URLSearchParams(location.search).get('only')
/**
 * Titles have to match exactly, with no space after the comma: `Buttons, Menus` shows the buttons
 * only. An empty `only` counts as none and shows everything, while a title that does not exist
 * shows no example.
 */
const shown = wanted ? galleries.filter(({ title }) => wanted.split(',').includes(title)) : galleries

/** There is no window around the examples: what they do with it has no effect. */
const workbench = new Proxy({} as Workbench, { get: () => () => Promise.resolve(null) })

/**
 * The title of a gallery is the key of its section, its `id` and the target of its link at once,
 * so no two may share one. In the same way, the name of an example is its key within the gallery.
 */
function GalleryPage() {
  const { theme, colorVision, setAppearance } = useTheme()
  // Called for its effect, not its result: `i18n.language` below is a plain value, and its change
  // alone would not draw the page again.
  useTranslation()
  return (
    <div className="mx-auto max-w-5xl lg:grid lg:grid-cols-[160px_1fr] lg:gap-8">
      <nav aria-label="Components" className="sticky top-0 hidden h-dvh flex-col overflow-y-auto py-6 lg:flex">
        {shown.map(({ title }) => (
          <a key={title} href={`#${title}`} className="focus-ring rounded-control px-2 py-1 text-muted hover:text-fg">
            {title}
          </a>
        ))}
      </nav>
      <main className="min-w-0 p-4 lg:py-6">
        <h1 className="sr-only">Gallery</h1>
        <div className="mb-8 flex flex-wrap gap-2">
          <SegmentedControl
            label="Theme"
            options={[
              { value: 'dark', label: 'Dark' },
              { value: 'light', label: 'Light' },
            ]}
            value={theme}
            onValueChange={(value) => setAppearance({ theme: value })}
          />
          <SegmentedControl
            label="Colour vision"
            options={[
              { value: 'default', label: 'All colours' },
              { value: 'red-green', label: 'Red–green' },
              { value: 'blue-yellow', label: 'Blue–yellow' },
            ]}
            value={colorVision}
            onValueChange={(value) => setAppearance({ colorVision: value })}
          />
          <SegmentedControl
            label="Language"
            options={languages.map((value) => ({ value, label: value.toUpperCase() }))}
            value={i18n.language as Language}
            onValueChange={(value) => void setLanguage(value)}
          />
        </div>
        {shown.map(({ title, examples }) => (
          <section key={title} id={title} className="mb-12 scroll-mt-6">
            <h2 className="mb-4 border-b border-border pb-2 text-title font-semibold">{title}</h2>
            {Object.entries(examples).map(([name, example]) => (
              <figure key={name} className="mb-6">
                <figcaption className="mb-2 text-secondary text-subtle">{name}</figcaption>
                {example}
              </figure>
            ))}
          </section>
        ))}
      </main>
      <ToastHost />
    </div>
  )
}

// This and the next call come before the first render, so the page does not have to change its
// look after it has been drawn.
installFocusSourceTracking()
applyAppearance()
// The providers stand around the whole page, so every example finds them. Any method of the
// workbench can be called here and answers with a promise of null, but a component that needs a
// value from it at once gets only that promise.
createRoot(document.getElementById('root')!).render(
  <WorkbenchContext value={workbench}>
    <AuthProvider>
      <AppStoreProvider>
        <GalleryPage />
      </AppStoreProvider>
    </AuthProvider>
  </WorkbenchContext>,
)
