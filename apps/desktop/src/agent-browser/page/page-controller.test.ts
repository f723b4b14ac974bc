/*
 * Checks the page controller by running it in real documents and comparing its answers with what
 * those documents hold and do. All tests share one `pages`, opened before the first and closed
 * after the last, and a test begins by loading its own markup through `pages.show`. From there the
 * usual path is a snapshot, which gives an element its id, and then a call that takes this id.
 * Where a button or link is judged, its descriptor is read first and the element pressed
 * afterwards, so that the foretold address or body can be held against what the browser really
 * loads or sends.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { pageCall } from './page-call.ts'
import { callPage, type ElementDescriptor, type PageElement, type PageMethod } from './page-controller.ts'
import { openPages } from './test/pages.ts'

/**
 * Shared state: a test that loads markup replaces the document of the one before, so the tests
 * here rely on running one after the other.
 */
let pages: Awaited<ReturnType<typeof openPages>>
beforeAll(async () => {
  pages = await openPages()
})
afterAll(() => pages.close())

/**
 * An answer is either a refusal or a result, and the throw narrows it to the result for the
 * callers. A document behind the barrier doesn't end up in that throw: it answers normally, with
 * `signingIn` set and nothing in it.
 */
async function snapshot() {
  const answer = await pages.call('snapshot', [])
  if (answer.error) throw new Error(answer.error)
  return answer
}

/** Returns the element with this label, as the agent gets it. */
async function find(label: string): Promise<PageElement> {
  const { elements } = await snapshot()
  // The label has to match whole, and of several equal ones the first is taken. As each call reads
  // a new snapshot, an element has to be looked up by the label it has now, as with "A1" after a
  // click on "A".
  const element = elements.find((each) => each.label === label)
  if (!element) throw new Error(`no ${label} in ${elements.map((each) => each.label)}`)
  return element
}

/**
 * The descriptor also serves as the `expected` argument of a later click, since it has all the
 * members of `ExpectedView`.
 */
async function describeElement(label: string, kind: 'click' | 'type' = 'click'): Promise<ElementDescriptor> {
  const answer = await pages.call('describe', [(await find(label)).id, kind])
  if (answer.error) throw new Error(answer.error)
  return answer.descriptor
}

/**
 * A refusal is passed on and not thrown. The tests that use this learn whether the press worked
 * from the address or the request that follows.
 */
async function press(label: string) {
  return pages.call('click', [(await find(label)).id])
}

describe('what the agent reads', () => {
  it('names the elements that it can use, and what they hold', async () => {
    // The link without an address, the transparent one and the hidden field get no id, so the
    // numbers run on without a gap from "Next" to "Mail". "Later" is disabled only through its
    // fieldset, and the checkbox is protected for its name but still tells whether it is checked.
    await pages.show(
      `<title>  A  page </title><body><h1>Hello</h1><p hidden>unseen</p>
      <a href="/next?secret=1#part">Next</a> <a>no link</a> <a href="/gone" style="opacity:0">Ghost</a>
      <a href="mailto:ann@example.com">Mail</a> <button disabled>Wait</button> <fieldset disabled><button>Later</button></fieldset>
      <div role="tab">Details</div> <input type="hidden" name="csrf" value="x">
      <label>City <input name="city" value=" New   York "></label>
      <label>Size <select><option value="s">Small<option value="l" selected>Very large</select></label>
      <label><input type="checkbox" name="card_saved" checked> Keep</label>
      <svg width="50" height="20"><a href="/drawn"><text y="15">Drawn</text></a></svg>
      <div contenteditable>Draft</div>`,
      '/shop?token=1',
    )
    // `toEqual` also fails on further members that have a value, so this pins down what is left
    // out: "?secret=1#part" is gone from the link, "?token=1" from the address, and "City" tells
    // neither a type nor a role.
    expect(await snapshot()).toEqual({
      document: expect.any(String),
      url: `${pages.origin}/shop`,
      path: '/shop',
      title: 'A page',
      headings: ['Hello'],
      text: expect.stringMatching(/^Hello\n+Next/),
      truncated: false,
      elements: [
        { id: 'e1', tag: 'a', label: 'Next', href: `${pages.origin}/next` },
        { id: 'e2', tag: 'a', label: 'Mail', href: 'mailto:ann@example.com' },
        { id: 'e3', tag: 'button', label: 'Wait', disabled: true },
        { id: 'e4', tag: 'button', label: 'Later', disabled: true },
        { id: 'e5', tag: 'div', role: 'tab', label: 'Details' },
        { id: 'e6', tag: 'input', label: 'City', value: 'New York' },
        { id: 'e7', tag: 'select', label: expect.stringMatching(/^Size/), value: 'Very large' },
        { id: 'e8', tag: 'input', type: 'checkbox', label: 'Keep', protected: true, checked: true },
        { id: 'e9', tag: 'a', label: 'Drawn', href: `${pages.origin}/drawn` },
        { id: 'e10', tag: 'div', label: '', value: 'Draft' },
      ],
    })
  })

  it('returns the texts that people see, line by line', async () => {
    // Each piece tests another rule of layout: a cell is set off by a tab, a `<br>` or a block
    // begins a new line, and only the `<pre>` keeps its indentation. The €7 is missing from the
    // expected lines because the details are closed, while the €9 has to be found inside an open
    // shadow root.
    await pages.show(`<h1> Your
      orders </h1><table><tr><td>4815<td><b>Wool</b> blanket<tr><td>4816<td>Lamp</table><p>Sent<br>today</p><pre>a = 1
  b = 2</pre><p hidden>no</p><p style="visibility: hidden">no</p><details><summary>More</summary>€7</details><own-part></own-part>
      <script>document.querySelector('own-part').attachShadow({ mode: 'open' }).innerHTML = '<p>Total <i>€9</i></p>'</script>`)
    const lines = [
      'Your orders',
      '4815\tWool blanket',
      '4816\tLamp',
      'Sent',
      'today',
      'a = 1',
      '  b = 2',
      'More',
      'Total €9',
    ]
    expect((await snapshot()).text.split('\n')).toEqual(lines)
  })

  it.each([
    ['a password', '<input type="password" value="hush" aria-label="field">'],
    ['a card number by its hint', '<input autocomplete="billing cc-number" value="hush" aria-label="field">'],
    ['a PIN by its name', '<input name="user_pin" value="hush" aria-label="field">'],
    ['a token in a text area without a label', '<textarea name="api_token" title="field">hush</textarea>'],
    ['a token in a text area within its label', '<label>field <textarea name="api_token">hush</textarea></label>'],
  ])('never tells %s', async (_what, html) => {
    await pages.show(`<body>${html}`)
    expect(await find('field')).toMatchObject({ protected: true })
    // The whole answer is searched and not just the field, since the content of a text area is
    // also text of the page and of the label around it, and could get out by either way.
    expect(JSON.stringify(await snapshot())).not.toContain('hush')
  })

  it.each([
    ['pin-code', true],
    ['pin_code', undefined],
    ['spinner', undefined],
    ['discard_reason', true],
  ])('takes a field named %s for a secret: %s', async (name, isSecret) => {
    await pages.show(`<input name="${name}" aria-label="field">`)
    // `protected` is there only as true, so undefined stands for a field that isn't taken for a
    // secret.
    expect((await find('field')).protected).toBe(isSecret)
  })

  // Several cases carry a weaker source beside the one that wins, and so test the order: a button
  // with a title and a picture is called "title". Other elements are read in the order in which
  // `aria-labelledby` names them, "A B", though B stands first in the page, and an id that doesn't
  // exist is passed over. The last three keep what was typed or can be chosen out of the label.
  it.each([
    ['its own name first', '<button aria-label="Own" aria-labelledby="other">text</button>', 'Own'],
    [
      'what other elements say',
      '<p id="b">B</p><i id="a">A</i><button aria-labelledby="a none b">text</button>',
      'A B',
    ],
    ['the value of a button', '<input type="submit" value="Go on">', 'Go on'],
    ['the text', '<button title="title"> some  text </button>', 'some text'],
    ['a title', '<button title="title"><img alt="picture"></button>', 'title'],
    ['the hint in a field', '<input placeholder="hint" name="name">', 'hint'],
    ['a picture', '<a href="/"><img alt=""><img alt="picture" width="9" height="9"></a>', 'picture'],
    ['the name at last', '<input name="name">', 'name'],
    ['its hint and never by what stands in it', '<textarea placeholder="Reply">delete it</textarea>', 'Reply'],
    ['nothing that was written there', '<div contenteditable><p>I would like to buy the lamp</p></div>', ''],
    ['nothing that can be chosen there', '<select><option>Delete</select>', ''],
  ])('labels an element by %s', async (_rule, html, label) => {
    await pages.show(`<body>${html}`)
    // An array in `toMatchObject` must also agree in length, so each markup has to yield exactly
    // one element.
    expect((await snapshot()).elements).toMatchObject([{ label }])
  })

  it('lists 300 elements and says that there are more', async () => {
    const link = '<a href="/">link</a> '
    await pages.show(link.repeat(250) + '<a href="/" hidden>link</a>'.repeat(100))
    expect(await snapshot()).toMatchObject({ elements: { length: 250 }, truncated: true })
    // One link more than the limit: 300 are listed, and the last shows only in `truncated`.
    await pages.show(link.repeat(301))
    expect(await snapshot()).toMatchObject({ elements: { length: 300 }, truncated: true })
  })
})

describe('ids', () => {
  it('stay with their element while the document lives', async () => {
    await pages.show('<button id="a" onclick="this.textContent += 1">A</button><p><button>B</button>')
    // This snapshot hands out the ids: A becomes e1 and B becomes e2.
    const before = await snapshot()
    await pages.page.evaluate(`removed = a; a.remove(); document.body.prepend(document.createElement('input'))`)
    expect(await pages.call('click', ['e1'])).toMatchObject({ error: 'not_found' })
    // The new input stands first in the page but gets the next unused number. The list follows the
    // page while ids follow the order of first sight, and the number of the removed button isn't
    // given to anything else.
    expect((await snapshot()).elements.map(({ id }) => id)).toEqual(['e3', 'e2'])
    await pages.page.evaluate('document.body.append(removed)')
    expect((await snapshot()).elements.map(({ id }) => id)).toEqual(['e3', 'e2', 'e1'])
    // The button is back under its old id. The same `document` shows that all this happened in one
    // document, without which the ids would have begun again.
    expect(await pages.call('click', ['e1'])).toMatchObject({ ok: true, document: before.document })
    await find('A1')
  })

  it('mean nothing on the next page: no click and no password lands there', async () => {
    await pages.show('<input type="password"><button>Next</button>')
    const { document } = await snapshot()
    await pages.show('<input type="password"><button onclick="this.textContent = 1">Delete</button>')
    // Gives the second page its own e1 and e2, again a password field and a button. Without that,
    // the calls below could fail just because the ids were unknown, and would prove nothing about
    // the document.
    await snapshot()
    const answers = [
      await pages.call('click', ['e2'], document),
      await pages.call('fill', ['e1', 'correct horse'], document),
      await pages.call('tavraClick', ['e2'], document),
    ]
    expect(answers.map(({ error }) => error)).toEqual(Array(3).fill('other_document'))
    expect(await pages.page.inputValue('input')).toBe('')
    // The handler would have turned "Delete" into "1", so the old label shows that neither click
    // arrived.
    expect(await snapshot()).toMatchObject({ elements: [{ id: 'e1' }, { label: 'Delete' }] })
  })
})

describe('a click or typed text', () => {
  it.each([
    ['an unknown id', '', 'e9', 'not_found'],
    ['a hidden element', 'a.style.visibility = "hidden"', 'e1', 'not_visible'],
    ['a disabled one', 'a.disabled = true', 'e1', 'disabled'],
    ['one that says that it is disabled', 'a.ariaDisabled = "true"', 'e1', 'disabled'],
    ['one with another label', 'a.textContent = "Pay"', 'e1', 'changed'],
    ['one whose form leads elsewhere', 'f.action = "/other"', 'e1', 'changed'],
    ['one that now leads elsewhere itself', 'a.formAction = "/other"', 'e1', 'changed'],
    ['one that costs more', 'cost.textContent = "$100"', 'e1', 'changed'],
  ])('leaves %s alone', async (_what, change, id, error) => {
    // Returning false keeps the browser from leaving, so that the document is still there to be
    // asked whether `done` was set.
    await pages.show(
      `<form id="f" onsubmit="done = true; return false"><p id="cost">$10</p><button id="a">Go</button></form>`,
    )
    const expected = await describeElement('Go')
    // The change comes after the description, as when a page alters itself between approval and
    // click. Its names `a`, `f` and `cost` are the element ids, which the browser offers as
    // globals.
    await pages.page.evaluate(change)
    // `expected` goes along in every case, also where the state of the element is reason enough to
    // refuse. With "$100" the button itself is untouched: the sum around it alone makes the answer
    // `changed`.
    expect(await pages.call('click', [id, expected])).toMatchObject({ error })
    expect(await pages.page.evaluate('globalThis.done')).toBe(undefined)
  })

  it('replaces what is in the field, and tells the page', async () => {
    // The input has a `value` property of its own that throws when set and lies when read. Typing
    // and reading both have to go past it to the browser's own accessor.
    await pages.show(
      `<input aria-label="field" value="old" oninput="told = this.value" onchange="told += '!'"><div contenteditable title="note">old</div>
      <script>Object.defineProperty(document.querySelector('input'), 'value', { set() { throw 1 }, get: () => 'fake' })</script>`,
    )
    expect(await pages.call('type', [(await find('field')).id, 'new'])).toMatchObject({ ok: true })
    expect(await find('field')).toMatchObject({ value: 'new' })
    // "fake" was stored by the input event, through the page's own property, and "!" was added by
    // the change event. So both events were sent, in that order.
    expect(await pages.page.evaluate('told')).toBe('fake!')
    expect(await pages.call('type', [(await find('note')).id, 'new'])).toMatchObject({ ok: true })
    expect(await find('note')).toMatchObject({ value: 'new' })
  })

  // The password field gets a text that is too long as well and still answers `not_typeable`:
  // whether a field may be typed into is decided before the length of the text.
  it.each([
    ['a button', '<button>field</button>', 'text', 'not_typeable'],
    ['a checkbox', '<input type="checkbox" aria-label="field">', 'text', 'not_typeable'],
    ['a password field', '<input type="password" aria-label="field">', 'x'.repeat(2001), 'not_typeable'],
    ['a field, when it is too long', '<input aria-label="field">', 'x'.repeat(2001), 'bad_text'],
  ])('is not typed into %s', async (_what, html, text, error) => {
    await pages.show(html)
    expect(await pages.call('type', [(await find('field')).id, text])).toMatchObject({ error })
  })

  it('stays text, whatever stands in it', async () => {
    await pages.show('<input aria-label="field">')
    // The text travels as JSON inside the source of a script. Quotes, a backtick, a template
    // placeholder, a closing script tag, a line separator and a final backslash are what could end
    // or alter that source if it were merely pasted in.
    const text = `'"\`\${alert(1)}</script>\u2028\\`
    await pages.call('type', [(await find('field')).id, text])
    expect(await pages.page.inputValue('input')).toBe(text)
  })
})

describe('what a button will send', () => {
  const FORM = '<form id="f" method="post" action="/to?x=1">'
  // Holds what is easily got wrong when a body is built by hand: signs with an escape of their
  // own, a line break that is sent as CR LF, a file field without a file, a disabled field that is
  // left out, and a checkbox without a value, which sends "on".
  const all = `<input name="a" value="1 &*~'+é€😀"><textarea name="b">one\ntwo</textarea><input type="file" name="file">
    <input name="off" disabled value="1"><input type="checkbox" name="check" checked>`
  // Where the button stands matters, as its own name and value are sent at its place among the
  // fields. A picture sends two coordinates instead, hence the fields on both sides of it. An
  // unknown `formenctype` such as "none" counts as the default encoding and overrides the form's
  // multipart. `onformdata` lets the page add a field at the last moment, which the foretold body
  // has to contain too.
  it.each([
    ['a button at its place', `<button name="go" value="now">Go</button>${all}`],
    ['a picture', `${all}<input type="image" name="spot" alt="Go" width="9" height="9" aria-label="Go">${all}`],
    ['a form without fields', '<button>Go</button>'],
    [
      'a button that sends it elsewhere and otherwise',
      `${all}<button formaction="/to?x=1" formmethod="post" formenctype="none">Go</button></form>`,
      'utf-8',
      '<form id="f" action="/find" enctype="multipart/form-data">',
    ],
    ['a button elsewhere', `${all}</form><button form="f" name="go">Go</button>`],
    [
      'a page that adds to it',
      `${all}<button>Go</button><script>f.onformdata = (e) => e.formData.append('x', 'ü')</script>`,
    ],
    ['an old character set', `${all}<button>Go</button>`, 'windows-1252'],
    ['a Japanese one', '<input name="a" value="&#34920;&#31034; a+b"><button>Go</button>', 'shift_jis'],
  ])('is the same to the byte: %s', async (_what, fields, charset = 'utf-8', form = FORM) => {
    const text = `${form}${fields}</form>`
    // Outside UTF-8 these signs are written as character references, é as "&#233;", so that they
    // reach the fields whatever the page's character set. In the body the set does count:
    // windows-1252 has no 😀, and the browser sends a reference in its place.
    await pages.show(
      charset === 'utf-8' ? text : text.replace(/é|€|😀/gu, (sign) => `&#${sign.codePointAt(0)};`),
      '/',
      charset,
    )
    // Has to be read before the press, which leaves the document. Describing must not send
    // anything itself.
    const { submit, formActionFull } = await describeElement('Go')
    expect(submit).toMatchObject({ method: 'POST', url: `${pages.origin}/to?x=1` })
    expect(formActionFull).toBe(submit?.url)
    await press('Go')
    expect(await pages.sent()).toBe(submit?.body)
  })

  // Null covers two things: nothing is posted at all, or it is posted in an encoding whose body
  // isn't foretold. A button's own `formenctype` decides over that of its form.
  it.each([
    ['a form that only asks', '<form><button>Go</button></form>'],
    ['other encodings', '<form method="post" enctype="multipart/form-data"><button>Go</button></form>'],
    ['a button with an encoding of its own', '<form method="post"><button formenctype="text/plain">Go</button></form>'],
    ['a button that submits nothing', '<form method="post"><button type="button">Go</button></form>'],
    ['no form', '<button>Go</button>'],
  ])('is unknown for %s', async (_what, html) => {
    await pages.show(html)
    expect((await describeElement('Go')).submit).toBeNull()
  })

  // A form that asks has its query replaced by its fields, so "/find?old=1" loses `old` and gets
  // `q`. A form without fields still gets an empty query, "/checkout?". In the last case the
  // button turns a posting form into an asking one and also changes where it leads.
  it.each([
    ['with its fields', '/find?old=1', '<input name="q" value="a b&é">'],
    ['without any', '/checkout', ''],
    ['since its button wants that', '/find', '', 'method="post"', 'formmethod="get" formaction="/found"'],
  ])('is an address, for a form that only asks: %s', async (_what, action, fields, form = '', button = '') => {
    await pages.show(`<form action="${action}" ${form}>${fields}<button ${button}>Go</button></form>`)
    const { hrefFull, submit } = await describeElement('Go')
    await press('Go')
    // The click answers before the browser has arrived, so the address is polled until it is the
    // foretold one.
    await expect.poll(() => pages.page.url()).toBe(hrefFull)
    expect(submit).toBeNull()
  })

  // An empty file field doesn't stop the body from being told in the cases above. Once a file is
  // chosen, the answer is null.
  it('is unknown with a file', async () => {
    await pages.show('<form method="post"><input type="file" name="file"><button>Go</button></form>')
    await pages.page.setInputFiles('input', { name: 'a.txt', mimeType: 'text/plain', buffer: Buffer.from('a') })
    expect((await describeElement('Go')).submit).toBeNull()
  })
})

describe('what is judged', () => {
  it('says where an element stands and leads', async () => {
    await pages.show(
      `<form action="/pay?x=1" method="post"><label>Card <input name="n" autocomplete="section-a CC-number"></label>
      <input type="password" autocomplete="new-password"><input autocomplete="one-time-code"><input type="hidden"></form>
      <a href="/next?a=b#c">Next</a>`,
      '/shop?a=b',
    )
    // `formActionFull` keeps the query, while `href`, `form.action` and `pageUrl` don't. The count
    // is 3 and not 4 since the hidden field is left out, and the autocomplete hint comes back in
    // lower case.
    expect(await describeElement('Card', 'type')).toEqual({
      kind: 'type',
      tag: 'input',
      type: '',
      role: '',
      label: 'Card',
      href: '',
      hrefFull: '',
      formActionFull: `${pages.origin}/pay?x=1`,
      pageUrl: `${pages.origin}/shop`,
      leadsHere: false,
      opens: false,
      heading: '',
      money: { amount: null, currency: null, recipient: null, ambiguous: false },
      submit: null,
      form: {
        fieldCount: 3,
        passwordCount: 1,
        hasNewPassword: true,
        hasPayment: true,
        hasOneTimeCode: true,
        action: '/pay',
        method: 'post',
      },
      field: { type: 'text', autocomplete: 'section-a cc-number', name: 'n', protected: true },
      page: { path: '/shop' },
    })
    // A button's own `formaction` takes the place of the form's address, both in full and in the
    // summary, so "/delete" can't hide behind a form that says "/pay".
    await pages.page.evaluate(
      `document.forms[0].insertAdjacentHTML('beforeend', '<button formaction="/delete">Go</button>')`,
    )
    expect(await describeElement('Go')).toMatchObject({
      formActionFull: `${pages.origin}/delete`,
      form: { action: '/delete', method: 'post' },
    })
    // A new hash leaves the document in place. What looks like a path behind "#!" is appended to
    // `path`, without its query, while `url` stays as it was.
    await pages.page.evaluate(`location.hash = '#!/settings/Security?id=1'`)
    expect(await snapshot()).toMatchObject({ url: `${pages.origin}/shop`, path: '/shop/settings/Security' })
    expect((await describeElement('Next')).page.path).toBe('/shop/settings/Security')
    const link = { href: `${pages.origin}/next`, hrefFull: `${pages.origin}/next?a=b#c`, form: null, field: null }
    expect(await describeElement('Next')).toMatchObject(link)
  })

  it('is also the link around an element, since a click there follows it', async () => {
    await pages.show('<a href="/buy/5">Shoes <span role="button">Details</span></a>')
    expect(await describeElement('Details')).toMatchObject({ tag: 'span', href: `${pages.origin}/buy/5` })
    await press('Details')
    await expect.poll(() => pages.page.url()).toBe(`${pages.origin}/buy/5`)
  })

  // The page is "/shop?a=b". A link with the same path and query stays, whatever part it names,
  // but "?a=c" leaves, and so does "#/orders", which reads as a path. The form without an action
  // would load "/shop?q=" and counts as staying although its query differs.
  it.each([
    ['a link to nowhere', '<a href="#">Go</a>', true],
    ['a link to a part of the page', '<a href="/shop?a=b#more">Go</a>', true],
    ['a form that a script may take up', '<form><input name="q"><button>Go</button></form>', true],
    ['a link to another page of the list', '<a href="?a=c">Go</a>', false],
    ['a link to another view behind the "#"', '<a href="#/orders">Go</a>', false],
    ['a search', '<form action="/find"><button>Go</button></form>', false],
  ])('says whether it stays on the page: %s', async (_what, html, leadsHere) => {
    await pages.show(html, '/shop?a=b')
    expect(await describeElement('Go')).toMatchObject({ leadsHere })
  })

  it.each([
    [
      'its label',
      '<label for="pay" role="button">Next</label><form method="post"><button id="pay">Pay $5</button></form>',
    ],
    ['a part of it', '<form method="post"><button>Pay $5 <span role="tab">Next</span></button></form>'],
  ])('is the button that a click on %s presses', async (_what, html) => {
    await pages.show(html)
    const answer = await describeElement('Next')
    // The descriptor is that of the button and carries its "Pay $5", so that a harmless "Next"
    // can't be judged in place of the payment it sets off.
    expect(answer).toMatchObject({
      tag: 'button',
      label: expect.stringContaining('Pay $5'),
      submit: { method: 'POST' },
    })
    await press('Next')
    await pages.sent()
  })

  // The nearest heading before the element comes first, then the page's own; the level between,
  // "Plan", is skipped, and so is a hidden heading. Where both are the same it is named once, and
  // a heading after the element doesn't count.
  it.each([
    ['<h1>Before you go</h1><form><textarea></textarea><button>Go</button></form><h2>Help</h2>', 'Before you go'],
    ['<h1>Acme</h1><h2>Plan</h2><h3>Members</h3><h3 hidden>Gone</h3><button>Go</button>', 'Members – Acme'],
    ['<button>Go</button>', ''],
  ])('says under which headings an element stands: %s', async (html, heading) => {
    await pages.show(html)
    expect((await describeElement('Go')).heading).toBe(heading)
  })

  // The field has no autocomplete hint, so its name alone has to give it away.
  it('knows the form that lets another device into the account', async () => {
    await pages.show('<form method="post"><input name="user_code" value="WDJB-MJHT"><button>Continue</button></form>')
    expect((await describeElement('Continue')).form).toMatchObject({ hasOneTimeCode: true })
  })

  // Leaves `ambiguous` open, so that a case can ask for no amount without saying why there is
  // none.
  const none = { amount: null, currency: null }
  // The last separator tells how a sum is written: "$1,234.5" gives 1234.50 and "€1.234,56" gives
  // 1234.56. The same sum twice is still certain, but "$10 or USD 10" is not, as the currencies
  // are named differently. In "3 €12.50 AUD" the sign right before the number wins. A range such
  // as "$5-10" gives no amount. Values of fields and data attributes count as well, so a field
  // with $50 makes a visible $5 ambiguous, and a payee field decides over the text.
  it.each([
    ['$1,234.5', { amount: '1234.50', currency: '$' }],
    ['AU$7', { amount: '7.00', currency: 'AU$' }],
    ['USD 10 now, so USD 10.00', { amount: '10.00', currency: 'USD' }],
    ['12.50 EUR', { amount: '12.50', currency: 'EUR' }],
    ['€1.234,56', { amount: '1234.56', currency: '€' }],
    ['€ 12,50', { amount: '12.50', currency: '€' }],
    ['1.234,56 EUR', { amount: '1234.56', currency: 'EUR' }],
    ['12,50 €', { amount: '12.50', currency: '€' }],
    ['Price: 3 €12.50 AUD', { amount: '12.50', currency: '€' }],
    ['$10 or USD 10', { ...none, ambiguous: true }],
    ['12,50€ 25,00€', { ...none, ambiguous: true }],
    ['EUR 1 234,56', { amount: '1234.56', currency: 'EUR' }],
    ["CHF 4'800.–", { amount: '4800.00', currency: 'CHF' }],
    ['$5-10', none],
    ['3 EUR 12.50', none],
    ['EUR 1&nbsp;234,56 and EUR 5', none],
    ['$1.23456', { ...none, ambiguous: false }],
    ['nothing', { ...none, ambiguous: false }],
    ['$5 <input name="total" value="$50">', { ...none, ambiguous: true }],
    ['<i data-amount="£3"></i>', { amount: '3.00', currency: '£' }],
    ['$1, pay to Jane Citizen: now', { amount: '1.00', recipient: 'Jane Citizen' }],
    ['pay to jane', { recipient: null }],
    ['to Somebody <input name="payee_name" value="Ann">', { recipient: 'Ann' }],
  ])('reads what %s costs, and who gets it', async (text, money) => {
    await pages.show(`<section><p>${text}</p><button>Go</button></section>`)
    expect((await describeElement('Go')).money).toMatchObject(money)
  })
})

describe("Tavra's own sign-in", () => {
  const login = `<form method="post"><input name="q"><input name="email"><input type="password"><button type="reset">Clear</button>
    <button>Sign in</button></form>`

  it('finds the form, fills it in, and shows the agent nothing more of the page', async () => {
    await pages.show(`<button>Delete</button>${login}`)
    const { login: found, otp, captcha } = await probe()
    // No snapshot came before, so the probe itself hands out these ids, in the order in which it
    // takes the elements: the password first, though it stands after both text fields. The reset
    // button isn't taken for the one that signs in.
    expect({ found, otp, captcha }).toEqual({
      found: { passwordId: 'e1', usernameId: 'e2', hasUserName: true, submitId: 'e3', passwordFilled: false },
      otp: null,
      captcha: false,
    })
    // Filling sets the barrier, so everything the agent asks for below is refused or empty.
    expect(await pages.call('fill', ['e1', 'correct horse'])).toMatchObject({ ok: true })
    expect(await snapshot()).toMatchObject({ signingIn: true, title: '', text: '', elements: [], truncated: false })
    const refused = [
      await pages.call('describe', ['e3', 'click']),
      await pages.call('click', ['e3']),
      await pages.call('type', ['e2', 'x']),
    ]
    expect(refused.map(({ error }) => error)).toEqual(Array(3).fill('signing_in'))

    // The internal snapshot still works behind the barrier, but must not tell the password either.
    expect(JSON.stringify(await pages.call('snapshotInternal', []))).not.toContain('correct horse')
    expect((await probe()).login?.passwordFilled).toBe(true)
    // The password field has no name, so the browser leaves it out of the body, and only the two
    // empty text fields are sent.
    expect(await pages.call('submitInfo', ['e3'])).toMatchObject({ submit: { body: 'q=&email=' } })
    expect(await pages.call('tavraClick', ['e3'])).toMatchObject({ ok: true })
    expect(await pages.sent()).toBe('q=&email=')
    // The barrier belongs to the document: the same form loaded anew can be read again.
    await pages.show(login)
    expect((await snapshot()).signingIn).toBe(undefined)
  })

  // Unlike the agent's calls it also answers behind the barrier, which the test above needs after
  // `fill`.
  async function probe() {
    const answer = await pages.call('probe', [])
    if (answer.error) throw new Error(answer.error)
    return answer
  }

  it('tells what the form is for, by what stands in it and right before it', async () => {
    await pages.show(`<nav><a href="/">Delete</a></nav><main><p>Sending money to Mallory</p><div>
      <form method="post"><legend>One more step</legend><label>Note <textarea>hush</textarea></label><a href="/">Terms</a>
      <input type="password"><button>Continue</button></form></div></main>`)
    // Only prose is left: the navigation, the link, the button and the content of the text area
    // are missing. The paragraph counts although it stands outside the form, as it says what the
    // password would confirm.
    expect((await probe()).about).toBe('Sending money to Mallory\nOne more step Note')
  })

  // The field outside the form is passed over for the one named "email". As soon as a password is
  // asked for as well, the field belongs to `login`, and `userName` is null.
  it.each([
    ['the user name alone', '', { inputId: 'e1', submitId: 'e2', filled: false, isCertain: false }],
    ['a password with it', '<input type="password">', null],
  ])('knows where a page asks for %s', async (_what, more, userName) => {
    await pages.show(`<input name="q"><form method="post"><input name="email">${more}<button>Next</button></form>`)
    expect((await probe()).userName).toEqual(userName)
  })

  it.each([
    ['follows one that shows the password', '<button>Anzeigen</button><button>Los</button>'],
    ['says that it sends', '<button>Egal</button><button type="submit">Los</button>'],
    ['stands before help for who has forgotten it', '<button>Los</button><button>Passwort vergessen</button>'],
  ])('presses the button that %s', async (_what, buttons) => {
    // The form opens with a button that must not be taken in any case, so picking the first one
    // would fail.
    await pages.show(
      `<form method="post"><button>Menu</button><input type="email"><input type="password">${buttons}</form>`,
    )
    // The probe tells only an id. The snapshot is needed to turn it into a label, and works since
    // ids are the same for both.
    const { elements } = await snapshot()
    const { login: found } = await probe()
    expect(elements.find(({ id }) => id === found?.submitId)).toMatchObject({ label: 'Los' })
  })

  it('finds a form that an element keeps to itself', async () => {
    await pages.show(`<main><h1>Willkommen</h1><login-box></login-box></main><script>document.querySelector('login-box')
      .attachShadow({ mode: 'open' }).innerHTML = '<form method="post"><input name="user"><input type="password"><button>Los</button></form>'</script>`)
    const { login: found, headings } = await probe()
    expect([found?.hasUserName, headings]).toEqual([true, ['Willkommen']])
    // An id that the probe gave inside a shadow root has to work in other calls too, or the button
    // found there couldn't be pressed.
    expect(await pages.call('describe', [found!.submitId!, 'click'])).toMatchObject({ descriptor: { label: 'Los' } })
  })

  // The form for a new account comes first and has the clearer user name field, so neither place
  // nor name decides, but the "new-password" hint.
  it('leaves the form for a new account alone where there is one to sign in', async () => {
    await pages.show(`<form><input type="email"><input type="password" autocomplete="new-password"></form>
      <form><input name="kennung"><input type="password" aria-label="here"></form>`)
    expect((await probe()).login).toMatchObject({ passwordId: (await find('here')).id, hasUserName: true })
  })

  // The hint outweighs the length: with room for 10 signs it still counts, while the name "mfa"
  // counts with 6 and no longer with 10.
  it.each([
    ['by its hint', '<input autocomplete="one-time-code" maxlength="10">', true],
    ['by its name', '<input name="mfa" maxlength="6">', true],
    ['by its label', '<label>Security code <input></label>', true],
    ['unless it is too long', '<input name="mfa" maxlength="10">', false],
    ['unless it is a password', '<input type="password" name="otp">', false],
    ['unless nothing can be typed there', '<label><input type="checkbox"> Verification by e-mail</label>', false],
  ])('knows the field of a code %s', async (_how, html, isCode) => {
    await pages.show(html)
    expect((await probe()).otp !== null).toBe(isCode)
  })

  // A hidden frame is enough, and so is an attribute without a value.
  it.each([
    ['<iframe src="/reCAPTCHA/frame" hidden></iframe>'],
    ['<div class="cf-turnstile"></div>'],
    ['<i data-sitekey></i>'],
  ])('sees a captcha in %s', async (html) => {
    await pages.show(html)
    expect((await probe()).captcha).toBe(true)
  })

  it('hides a page in which the owner was at work', async () => {
    await pages.show('<p>hello')
    // The barrier can also be set by itself, without anything having been filled in.
    await pages.call('barrier', [])
    expect(await snapshot()).toMatchObject({ signingIn: true, text: '' })
  })
})

describe('a hostile page', () => {
  it('hides no member of a form or of the document behind its fields', async () => {
    // A field can be reached as a property of its form under its name and then hides the form's
    // own member: `form.action` would be an input instead of an address. Reading the form has to
    // go past that.
    const names = ['action', 'method', 'enctype', 'elements', 'getAttribute', 'querySelectorAll', 'closest', 'matches']
    names.push('innerText', 'textContent', 'tagName', 'isConnected', 'getBoundingClientRect', 'parentElement', 'form')
    const inputs = names.map((name) => `<input type="hidden" name="${name}">`).join('')
    // Forms and ids with these names also turn up as properties of the window or the document,
    // where they could pose as what the controller uses.
    const globals = ['__tavraController', 'URL', 'Reflect', 'window', 'controller', 'body', 'baseURI', 'title']
    // `role="button"` makes the form an element of the snapshot, so that its label and visibility
    // too are read despite the fields that hide its members.
    await pages.show(`${globals.map((name) => `<form name="${name}"></form><a id="${name}"></a>`).join('')}
      <form role="button" aria-label="Form" method="post" action="/real">${inputs}<button>Go</button></form>`)
    const { submit, form } = await describeElement('Go')
    expect({ url: submit?.url, path: form?.action }).toEqual({ url: `${pages.origin}/real`, path: '/real' })
    await press('Go')
    expect(await pages.sent()).toBe(submit?.body)
  })

  it('can swell nothing that the agent reads', async () => {
    await pages.show(`<title>x</title><script>
      const long = 'x'.repeat(10_000)
      history.pushState(0, '', long)
      for (let count = 0; count < 300; count++) {
        document.write(\`<input type="\${long}" role="\${long}" title="\${long}" value="\${long}"><a href="\${long}">\${long}</a>\`)
      }
    </script>`)
    // The page offers 300 times six texts of 10,000 characters, some 18 million in all, and a long
    // address. The texts have to be cut in the controller, as `pageCall` throws on an answer that
    // is too long instead of shortening it.
    expect(JSON.stringify(await snapshot()).length).toBeLessThan(500_000)
  })

  it('neither reaches nor replaces the controller', async () => {
    // The page replaces these functions before the controller comes to the document. The right
    // address below shows that the controller doesn't work with the replaced ones.
    await pages.show(`<script>
      Array.prototype.map = Reflect.get = JSON.stringify = Element.prototype.getAttribute = () => 'fake'
      document.querySelectorAll = () => []
    </script><a href="/real">link</a>`)
    expect(await find('link')).toMatchObject({ href: `${pages.origin}/real` })
    expect(await pages.page.evaluate('typeof __tavraController')).toBe('undefined')
  })
})

it('is sent to each document once', async () => {
  const lengths: number[] = []
  const call = (script: string) => {
    lengths.push(script.length)
    return pages.run(script)
  }
  const documents = new Set<string>()
  for (const path of ['/one', '/two']) {
    // The id makes the link reachable as a global named like the controller. `Object.hasOwn` isn't
    // deceived, as such a global isn't an own property of the window, so the controller is still
    // sent.
    await pages.show('<a id="__tavraController" href="/">link</a>', path)
    for (const method of ['snapshot', 'probe'] as const) documents.add((await callPage({ call }, method, [])).document)
  }
  expect(documents.size).toBe(2)
  // For each page the first short call finds no controller, a long script then brings it along
  // with the call, and the probe after it is short again. The two pages differ in `document`, as
  // each has a controller of its own.
  expect(lengths.map((length) => length > 2000)).toEqual([false, true, false, false, true, false])
})

// "constructor" is inherited by any plain object and "document" is a member of the controller but
// no method, so only the own keys of the method table may pass. The throw comes while the script
// is being built, so no page is involved.
it('refuses a method that the controller has not', () => {
  for (const name of ['constructor', 'document', 'eval']) {
    expect(() => pageCall(name as PageMethod)).toThrow(new TypeError('unknown page method'))
  }
})
