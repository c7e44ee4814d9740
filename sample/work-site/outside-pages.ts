/** The pages of the work site that need no login. */
import { escapeHtml } from '../shared/html-page.js'
import { PATHS } from './admin-pages.js'
import { page } from './layout.js'

/**
 * Password and partner logins share one form. The pop-up's ticket arrives as a message, is put
 * into the hidden field and submitted at once. Messages from other origins are ignored. `otherUrl`
 * is compared with the event's origin, so it must be a bare origin without a path or a final
 * slash. The partner button has `type="button"`, otherwise a click would submit the form.
 */
export const loginPage = ({ otherUrl, refused }: { otherUrl: string; refused: boolean }) =>
  page(
    '쇼핑몰 관리자 로그인',
    `<main class="narrow">
<h1>쇼핑몰 관리자 로그인</h1>
${refused ? '<p role="alert">아이디나 비밀번호가 맞지 않아요.</p>' : ''}
<form method="post" action="${PATHS.login}">
  <label>아이디 <input name="id" autocomplete="username"></label>
  <label>비밀번호 <input name="password" type="password" autocomplete="current-password"></label>
  <label><input name="keep" type="checkbox"> 로그인 상태 유지</label>
  <input name="ticket" type="hidden">
  <button>로그인</button>
  <button type="button" id="partner">간편 로그인</button>
</form>
</main>
<script>
partner.onclick = () => window.open('${otherUrl}/partner-login', 'partner', 'width=420,height=480')
addEventListener('message', ({ origin, data }) => {
  if (origin !== '${otherUrl}') return
  document.forms[0].ticket.value = data
  document.forms[0].submit()
})
</script>`,
  )

/** Opens in a pop-up, posts a ticket to its opener and closes itself. */
export const partnerLoginPage = ({ url, ticket }: { url: string; ticket: string }) =>
  page(
    '간편 로그인',
    `<main class="narrow">
<h1>간편 로그인</h1>
<p>쇼핑몰 관리자에 이 계정으로 로그인할까요?</p>
<button onclick="opener.postMessage('${ticket}', '${url}'); window.close()">동의하고 계속하기</button>
</main>`,
  )

/** The courier's widget, which the admin embeds from the other host name. */
export const courierPage = () =>
  page(
    '택배 접수',
    `<main>
<h1>택배 접수</h1>
<label>상자 수 <input id="boxes" type="number" value="1" min="1"></label>
<button onclick="result.textContent = '상자 ' + boxes.value + '개 수거를 접수했어요.'">수거 요청</button>
<span id="result" role="status"></span>
</main>`,
  )

/**
 * The query is passed raw in the title, which `page` escapes itself, and escaped here for the
 * input and the heading. Escaping the title here too would show a search for `a&b` as `a&amp;b` in
 * the tab.
 */
export const searchPage = (query: string) =>
  page(
    `${query} - 검색`,
    `<main>
<form action="/search"><label>검색어 <input name="q" type="search" value="${escapeHtml(query)}"></label></form>
<h1>‘${escapeHtml(query)}’ 검색 결과</h1>
<p><a href="${PATHS.login}">카페24 쇼핑몰 관리자</a><br>주문과 상품을 관리해요.</p>
<p><a href="/courier">택배 접수</a><br>오늘 보낼 상자의 수거를 요청해요.</p>
</main>`,
  )

/**
 * The body for unknown paths and for unknown hosts; the server picks the status, 404 or 421.
 */
export const missingPage = () => page('없는 페이지', '<main><h1>없는 페이지예요</h1></main>')
