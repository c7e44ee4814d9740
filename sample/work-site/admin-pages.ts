/** The shop admin behind the login. */
import { escapeHtml } from '../shared/html-page.js'
import { page } from './layout.js'

/**
 * The server matches method plus path against these values, so a link and its route change
 * together. A path that contains `/admin/` is answered only after login. `login` and `logout` must
 * stay without it, or a visitor who is logged out would be redirected to the login page endlessly.
 */
export const PATHS = {
  login: '/Shop/',
  logout: '/Shop/logout',
  dashboard: '/disp/admin/shop1/main/dashboard',
  memo: '/disp/admin/shop1/main/memo',
  orders: '/admin/php/shop1/s/order_list.php',
  photos: '/disp/admin/shop1/product/photos',
}

/**
 * Both the count on the dashboard and the default number of rows in the order list, so that the
 * link and the table behind it agree.
 */
export const TODAYS_ORDERS = 12
const CUSTOMERS = ['이하늘', '정민준', '최지우', '한서윤', '오태양', '윤가을', '강도현']
const PRODUCTS = [
  ['수분 크림 50ml', 32_000],
  ['진정 토너 200ml', 24_000],
  ['비타민 세럼 30ml', 41_000],
  ['약산성 클렌저', 18_000],
  ['선크림 SPF50', 22_000],
] as const

/**
 * `title` and `content` go into the body as HTML, unescaped here. Text from outside has to be
 * escaped by the caller, as photosPage does with file names.
 */
const adminPage = (title: string, content: string) =>
  page(
    `${title} - 쇼핑몰 관리자`,
    `<header>
<b>쇼핑몰 관리자</b>
<a href="${PATHS.dashboard}">홈</a>
<a href="${PATHS.orders}">주문 관리</a>
<a href="${PATHS.photos}">상품 사진</a>
<a href="${PATHS.logout}">로그아웃</a>
</header>
<main>
<h1>${title}</h1>
${content}
</main>`,
  )

export const dashboardPage = (otherUrl: string) =>
  adminPage(
    '오늘의 할 일',
    `<p><a href="${PATHS.orders}">오늘 주문 ${TODAYS_ORDERS}건</a>이 들어왔어요.</p>
<iframe title="운영 메모" src="${PATHS.memo}"></iframe>
<iframe title="택배 접수" src="${otherUrl}/courier"></iframe>`,
  )

/**
 * The memo stays in the browser's localStorage for this origin and is not sent to the server. The
 * scripts reach the input as the global `memo`, which browsers create from its id.
 */
export const memoPage = () =>
  page(
    '운영 메모',
    `<main>
<h1>운영 메모</h1>
<label>메모 <input id="memo"></label>
<button onclick="localStorage.memo = memo.value; alert('메모를 저장했어요.')">메모 저장</button>
</main>
<script>memo.value = localStorage.memo ?? ''</script>`,
  )

/**
 * Everything follows from the index, so the same row comes out on each load. Index 8 gives A-1009,
 * customer 8 % 7 = 1, product 8 % 5 = 3 at 18,000 and a quantity of 1 + 8 % 3 = 3, hence 54,000원.
 */
function orderRow(index: number) {
  const number = `A-${1001 + index}`
  const [product, price] = PRODUCTS[index % PRODUCTS.length]!
  const amount = (price * (1 + (index % 3))).toLocaleString('ko-KR')
  return `<tr><td>${number}<td>${CUSTOMERS[index % CUSTOMERS.length]}<td>${product}<td>${amount}원<td>결제 완료
<td><button value="ship" aria-label="${number} 발송">발송</button> <button value="cancel" aria-label="${number} 취소">취소</button>`
}

/**
 * The script finds the status in cell 4 and the buttons in cell 5, so the column order of orderRow
 * matters to it. One handler on the table body serves all rows. A click beside the buttons or a
 * declined confirmation changes nothing. The new status exists only in the open page, and a reload
 * shows the first one again.
 */
export const ordersPage = (count: number) =>
  adminPage(
    '오늘 주문',
    `<p>모두 ${count}건이에요.</p>
<table>
<thead><tr><th>주문번호<th>주문자<th>상품<th>결제 금액<th>상태<th>처리</thead>
<tbody>${Array.from({ length: count }, (_, index) => orderRow(index)).join('\n')}</tbody>
</table>
<script>
document.querySelector('tbody').onclick = ({ target }) => {
  const cells = target.closest('tr').cells
  if (target.value === 'ship') cells[4].textContent = '배송 중'
  else if (target.value === 'cancel' && confirm(cells[0].textContent + ' 주문을 취소할까요?')) cells[4].textContent = '취소됨'
  else return
  for (const button of cells[5].children) button.disabled = true
}
</script>`,
  )

/**
 * One listener on the window serves both file inputs, because change events bubble. The files are
 * copied to an array before the input is cleared, which would empty its list. Clearing lets the
 * same file be chosen again. Uploads run one after another, so the list keeps their order.
 */
export const photosPage = (names: readonly string[]) =>
  adminPage(
    '상품 사진',
    `<p>수분 크림 50ml의 사진이에요.</p>
<label>대표 사진 <input type="file" accept="image/*"></label>
<input id="more" type="file" accept="image/*" multiple hidden>
<button onclick="more.click()">사진 추가</button>
<ul id="photos">${names.map((name) => `<li>${escapeHtml(name)} 등록 완료`).join('')}</ul>
<script>
addEventListener('change', async ({ target }) => {
  const files = [...target.files]
  target.value = ''
  for (const file of files) {
    const { ok } = await fetch('?name=' + encodeURIComponent(file.name), { method: 'POST', body: file })
    photos.appendChild(document.createElement('li')).textContent = file.name + (ok ? ' 등록 완료' : ' 등록 실패')
  }
})
</script>`,
  )
