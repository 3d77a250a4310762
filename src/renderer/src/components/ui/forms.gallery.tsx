/*
 * Shows the form controls on a gallery page. Text fields and the select keep their own values,
 * starting from a default or a placeholder, while switches, checkboxes and segments are controlled
 * and need state from their parent. Those three are therefore small components, as hooks cannot be
 * called in the exported object itself.
 */
import { Columns2, Rows2 } from 'lucide-react'
import { useState } from 'react'
import type { Gallery } from '../../gallery/gallery.ts'
import { Checkbox, Field, Input, SearchInput, SegmentedControl, Select, Switch, Textarea } from './index.ts'

/**
 * The last option is disabled, to show a choice that is listed but cannot be taken.
 */
const models = [
  { value: 'fast', label: 'Fast and cheap' },
  { value: 'thorough', label: 'Thorough' },
  { value: 'local', label: 'Local (not running)', disabled: true },
]

/**
 * One state drives two switches that are always opposite. The second shows `!isOn` and so negates
 * what it reports: turned on, it gives true, `isOn` becomes false, and the first goes off. The
 * third is controlled with a fixed value and an empty handler, so it never changes.
 */
function Switches() {
  const [isOn, setOn] = useState(true)
  return (
    <div className="flex gap-4">
      <Switch aria-label="Keep running in the background" checked={isOn} onCheckedChange={setOn} />
      <Switch aria-label="Start when you log in" checked={!isOn} onCheckedChange={(checked) => setOn(!checked)} />
      <Switch aria-label="Share settings" checked disabled onCheckedChange={() => {}} />
    </div>
  )
}

/**
 * Works like the switches: the first two boxes share one state, and ticking either clears the
 * other. Without the negation in the second handler, a click on it would set the state to what it
 * already is, and nothing would move.
 */
function Checkboxes() {
  const [isChecked, setChecked] = useState(true)
  return (
    <div className="flex flex-col">
      <Checkbox checked={isChecked} onCheckedChange={setChecked}>
        Delete the worktree too
      </Checkbox>
      <Checkbox checked={!isChecked} onCheckedChange={(checked) => setChecked(!checked)}>
        Keep the branch
      </Checkbox>
      <Checkbox checked disabled onCheckedChange={() => {}}>
        Keep the history
      </Checkbox>
    </div>
  )
}

function Segments() {
  // The type is spelled out because the state would otherwise be any string, and no longer match
  // the two values of the options.
  const [view, setView] = useState<'unified' | 'split'>('unified')
  return (
    <div className="flex flex-wrap gap-4">
      <SegmentedControl
        label="Changes"
        options={[
          { value: 'unified', label: 'Unified', icon: Rows2 },
          { value: 'split', label: 'Split', icon: Columns2 },
        ]}
        value={view}
        onValueChange={setView}
      />
      <SegmentedControl
        label="Disabled"
        disabled
        options={[
          { value: 'on', label: 'On' },
          { value: 'off', label: 'Off' },
        ]}
        value="on"
        onValueChange={() => {}}
      />
    </div>
  )
}

/**
 * Each Field wraps a single control and gives it a label, with a hint or an error where there is
 * one. The examples that need state are put in as elements, the others are written out in place.
 */
export default {
  title: 'Forms',
  examples: {
    Fields: (
      <div className="grid max-w-2xl gap-6 sm:grid-cols-2">
        <Field label="Name" hint="Shown in the list of providers.">
          <Input placeholder="Work account" />
        </Field>
        <Field label="API key" error="The provider does not accept this key. Check that it has not expired.">
          <Input type="password" defaultValue="wrong-key" />
        </Field>
        <Field label="Address">
          <Input disabled defaultValue="http://localhost:11434" />
        </Field>
        <Field label="Model">
          <Select options={models} defaultValue="thorough" className="w-full" />
        </Field>
        <Field label="Instructions" hint="Added to every session of this folder." className="sm:col-span-2">
          <Textarea placeholder="Write tests first." />
        </Field>
      </div>
    ),
    Switches: <Switches />,
    Search: <SearchInput label="Search models…" className="max-w-xs" />,
    Checkboxes: <Checkboxes />,
    'Segmented control': <Segments />,
  },
} satisfies Gallery
