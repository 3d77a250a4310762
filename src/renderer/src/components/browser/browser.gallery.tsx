/*
 * Sets up the browser's components with made-up data, so that their states can be looked at
 * without a running page. The toolbar examples share one tab and one set of handlers, and the
 * callbacks given here do nothing.
 */
import type { BrowserTab } from '@loomdesk/ipc/areas/browser'
import type { Gallery } from '../../gallery/gallery.ts'
import { BrowserToolbar } from './BrowserToolbar.tsx'
import { DownloadList } from './DownloadList.tsx'
import { PageAnnotator } from './PageAnnotator.tsx'
import { PageQuestion, SignInQuestion } from './PageQuestion.tsx'

const nothing = () => {}
/**
 * Spread into each toolbar example, so a handler that the toolbar comes to require is added once,
 * here.
 */
const on = {
  onNavigate: nothing,
  onStep: nothing,
  onPick: nothing,
  onMark: nothing,
  onResize: nothing,
  onRename: nothing,
  onNameAfterPage: nothing,
}
/**
 * Back is possible and forward is not, so one example covers both values.
 */
const tab: BrowserTab = {
  tabId: 'tab_1',
  url: 'https://shop.example.com/shoes?size=large&colour=blue&sort=price',
  title: 'Shoes',
  hasOwnTitle: true,
  loading: false,
  ownerAgentKey: 'main',
  isVisible: true,
  canGoBack: true,
  canGoForward: false,
}
/**
 * Bare base64, because PageAnnotator puts the data URL prefix in front itself.
 */
const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='

/**
 * The dialog and the annotator are positioned absolutely, so their examples stand in a `relative`
 * box with a height. Without it they would be placed against some element further out.
 */
export default {
  title: 'Browser',
  examples: {
    'A page': <BrowserToolbar tab={tab} isPicking={false} {...on} />,
    'The person points at something': <BrowserToolbar tab={tab} isPicking {...on} />,
    'No page yet': <BrowserToolbar tab={undefined} isPicking={false} {...on} />,
    'A page asks': (
      <div className="relative h-60">
        <PageQuestion
          dialog={{ type: 'prompt', message: 'How many pairs?', defaultPrompt: '1' }}
          host="shop.example.com"
          onAnswer={nothing}
        />
      </div>
    ),
    'A server asks who the person is': (
      <div className="relative h-72">
        <SignInQuestion origin="https://staging.example.com:8443" onAnswer={nothing} />
      </div>
    ),
    'Files that pages bring': (
      <DownloadList
        sessionId="chat"
        downloads={[
          { downloadId: '1', name: 'summer-collection-with-all-sizes-and-colours.zip', state: 'coming', percent: 34 },
          { downloadId: '2', name: 'prices.xlsx', state: 'here' },
          { downloadId: '3', name: 'film.mp4', state: 'broken' },
        ]}
      />
    ),
    'Drawing on a page': (
      <div className="relative h-60">
        <PageAnnotator pngBase64={dot} isSaving={false} onSend={nothing} onClose={nothing} />
      </div>
    ),
  },
} satisfies Gallery
