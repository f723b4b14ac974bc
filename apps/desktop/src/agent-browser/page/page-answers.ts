/**
 * What the controller in a page answers.
 *
 * Every answer names the document that gave it. Element ids begin again in each document, and what was read, judged or
 * approved holds for that document alone. So whoever acts on an earlier answer hands its `document` to the next call, which
 * does nothing in any other and answers `other_document`.
 */

export interface PageElement {
  /** "e" and a number. */
  id: string
  tag: string
  type?: string
  role?: string
  label: string
  /** Origin and path alone. */
  href?: string
  disabled?: true
  /** Holds a secret, or may. Its value is never told. */
  protected?: true
  value?: string
  checked?: boolean
}

export interface PageSnapshot {
  /** Origin and path alone. */
  url: string
  /** Also with what stands for a path behind the "#". It isn't for the agent. */
  path: string
  title: string
  /** What the page, and a dialog that is open there, says of itself. It isn't for the agent. */
  headings: string[]
  text: string
  elements: PageElement[]
  /** The page has more elements than a snapshot holds. */
  truncated: boolean
  /** Tavra has filled in a login, or the owner was at work there: the agent gets nothing of this document. */
  signingIn?: true
}

export interface AgentSnapshot extends PageSnapshot {
  /** The same, with texts that go on where those above are cut. It isn't for the agent: a password may begin there. */
  whole?: PageSnapshot
}

/** What the press of an element pays. */
export interface Money {
  /** Null unless the sum is certain. */
  amount: string | null
  currency: string | null
  /** Null where the page names nobody, or several. */
  recipient: string | null
  /** There where no amount could be told: whether that is because there are several. */
  ambiguous?: boolean
  /** The site only carries the money to somebody. */
  isForOthers?: true
  /** The page or the form says that this is a payment, whatever the button is called. */
  pays?: true
  /** What sum and recipient rest on in the page's text, word for word, though without blanks. The agent may have written it. */
  quotes?: string[]
}

/** The request that a button will have the browser send. */
export interface SubmitRequest {
  method: string
  url: string
  /** Exactly what the browser will send. Empty for a form without fields, which has no body. */
  body: string
}

export interface FormSummary {
  fieldCount: number
  passwordCount: number
  hasNewPassword: boolean
  hasPayment: boolean
  hasOneTimeCode: boolean
  /** The path alone. */
  action: string
  method: string
}

export interface FieldSummary {
  type: string
  autocomplete: string
  name: string
  protected: boolean
}

export type ActionKind = 'click' | 'type'

/** An element as it is right before an action. The agent never gets `hrefFull`, `formActionFull` and `submit`. */
export interface ElementDescriptor {
  kind: ActionKind
  tag: string
  type: string
  role: string
  label: string
  href: string
  /** The whole address that a click loads: that of a link, or of a form that is sent as an address. */
  hrefFull: string
  formActionFull: string
  pageUrl: string
  /** The link, or the form that only asks, leads to the page on which it stands: what happens is a script's doing. */
  leadsHere: boolean
  /** It shows or hides a part of its page, and says so to people who can't see it. */
  opens: boolean
  /** It is a link in a message or another text that somebody has written there, and not the site's own. */
  isByPeople?: true
  /** Addresses that stand in its other attributes: its scripts may send something there. */
  scriptUrls?: string[]
  /** What the part of the page with the element says of itself, and then the page. */
  heading: string
  money: Money
  submit: SubmitRequest | null
  form: FormSummary | null
  field: FieldSummary | null
  page: { path: string }
}

/** A link as the page offers it. Its query isn't for the agent. */
export interface OfferedLink extends Pick<ElementDescriptor, 'label' | 'role' | 'href' | 'hrefFull'> {
  isByPeople: boolean
}

/** What was judged and approved. An element that has changed since is left alone. */
export type ExpectedView = Pick<ElementDescriptor, 'label' | 'hrefFull' | 'formActionFull' | 'money'>

interface AskedField {
  inputId: string
  submitId: string | null
  filled: boolean
}

export interface PageProbe {
  login: {
    passwordId: string
    /** The field that may be for a user name, if there is one that takes any. */
    usernameId: string | null
    /** It says so itself. */
    hasUserName: boolean
    submitId: string | null
    passwordFilled: boolean
  } | null
  otp: AskedField | null
  /** There where no password and no code is asked for. */
  userName: (AskedField & { /** The field itself says what it is for. */ isCertain: boolean }) | null
  /** Where their form is sent. Empty where they stand in none. */
  sendsTo: string
  /** A frame that asks for a password, where the page itself asks for nothing. */
  frame: string | null
  /** What stands in the form of these and right before it, without its links, buttons and fields; and its headings. */
  about: string
  headings: string[]
  captcha: boolean
}

export type PageError =
  | 'signing_in'
  | 'not_found'
  | 'not_visible'
  | 'disabled'
  | 'not_typeable'
  | 'changed'
  | 'bad_text'
  /** Another document stands in the window than the one that the call is meant for. Nothing was done. */
  | 'other_document'

interface Done {
  ok: true
}

/** The controller's methods: what each takes, and what it answers when all goes well. */
export interface PageMethods {
  /** For the agent. With `more`, `whole` has up to so many more characters of each text. */
  snapshot(more?: number): AgentSnapshot
  /** For Tavra's own checks, also while the agent gets nothing. */
  snapshotInternal(): PageSnapshot
  describe(id: string, kind: ActionKind): { descriptor: ElementDescriptor }
  links(): { links: OfferedLink[]; path: string }
  click(id: string, expected?: ExpectedView): Done
  type(id: string, text: string, expected?: ExpectedView): Done
  /** From now on the agent gets nothing of this document. */
  barrier(): Done
  /** Tavra's own click, never the agent's. */
  tavraClick(id: string): Done
  /** What the button sends that Tavra itself is about to press, also behind the barrier. */
  submitInfo(id: string): { submit: SubmitRequest | null }
  /** Tavra's own typing of a user name, a password or a code. It sets the barrier. */
  fill(id: string, text: string): Done
  probe(): PageProbe
}

export type PageMethod = keyof PageMethods

export type PageRefusal = { error: PageError; document: string }

export type PageAnswer<Method extends PageMethod> =
  (ReturnType<PageMethods[Method]> & { document: string; error?: undefined }) | PageRefusal
