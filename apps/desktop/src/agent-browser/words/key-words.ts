/** What pages call a key, a token or a password, and what they call long numbers that are none. */
import { anyOf } from './word-list.ts'

/** Whatever stands right behind one of these is a secret, whatever its form. */
export const SECRET_WORDS = anyOf(`
  password, passwords, passcode, passphrase, pass phrase, passwd, pwd, pw, psk, puk, token, tokens
  api key, api keys, apikey, access key, access keys, auth key, private key, private keys, secret key, secret keys, secret access key, signing key, encryption key, setup key
  shared key, preshared key, network key, wifi key, wi fi key, wpa key, wpa, wpa2 key, recovery key, setup code, pairing code, recovery phrase, seed phrase, secret phrase, mnemonic, secret address, private address
  license key, licence key, product key, serial key, cd key, activation key, activation code, license code, licence code, webhook url, connection string, dsn
  *passwort, *passworter, kennwort*, *geheimnis, geheimer schlussel, geheimen schlussel, geheimschlussel, privater schlussel, privaten schlussel, api schlussel
  *lizenzschlussel, *produktschlussel, *zugangsschlussel, *wiederherstellungsschlussel, *netzwerkschlussel, wlan schlussel, *aktivierungsschlussel
  *aktivierungscode, *lizenzcode, *freischaltcode, *zugangscode, *token, *tokens, geheime adresse
  mot de passe, mots de passe, cle secrete, cles secretes, cle api, cles api, cle d api, cle privee, cle d acces, cle de licence, cle de produit, cle d activation
  code d activation, cle wifi, cle wi fi, cle wpa, jeton*, phrase secrete, phrase de recuperation, adresse secrete
  contrasen*, contrasinal, clave secreta*, claves secretas, clave api, clave de api, clave privada, clave de acceso, clave de licencia, clave de producto, clave de activacion
  clave wifi, clave del wifi, su clave, tu clave, nueva clave, clave personal, codigo de activacion, frase de recuperacion, frase semilla, direccion secreta
  parola d ordine, chiave segreta, chiavi segrete, chiave api, chiave privata, chiave di licenza, chiave di accesso, chiave di attivazione, codice di attivazione
  codice licenza, frase di recupero, indirizzo segreto
  senha*, palavra passe, chave secreta, chave api, chave de api, chave da api, chave privada, chave de acesso, chave de licenca, chave de ativacao, chave de configuracao
  chave do produto, codigo de ativacao, frase de recuperacao
  *wachtwoord*, geheime sleutel, api sleutel, privesleutel, *licentiesleutel, *toegangssleutel, *licentiecode, *activeringscode, *activatiecode, herstelzin
  *losenord*, hemlig nyckel, api nyckel, privat nyckel, *licensnyckel, *produktnyckel, *atkomstnyckel, *aktiveringskod*, hemlighet
  *adgangskode*, kodeord, *passord*, hemmelig nøgle, api nøgle, privat nøgle, *licensnøgle, hemmelig nøkkel, api nøkkel, privat nøkkel, *lisensnøkkel, hemmelighet
  *salasana*, salainen avain, api avain, yksityinen avain, *lisenssiavain, *tuoteavain, aktivointikoodi
  hasło, hasla, hasła, hasłem, klucz api, klucze api, tajny klucz, klucz tajny, sekretny klucz, klucz prywatny, klucz licencyjny, klucz produktu, kod aktywacyjny, kod aktywacji
  heslo, hesla, tajny klic, api klic, klic api, soukromy klic, licencni klic, aktivacni kod, tajny kluc, api kluc, sukromny kluc, licencny kluc, aktivacny kod
  jelszo*, titkos kulcs, api kulcs, privat kulcs, licenckulcs, termekkulcs, aktivalo kod, aktivalasi kod
  parola, parole, cheie secreta, cheia secreta, cheie api, cheia api, cheie privata, cheie de licenta, cod de activare
  sifre*, şifre*, gizli anahtar*, api anahtar*, ozel anahtar*, lisans anahtar*, urun anahtar*, erisim anahtar*, etkinlestirme kodu, aktivasyon kodu
  lozinka, lozinku, zaporka, geslo, tajni kljuc, api kljuc, privatni kljuc, licencni kljuc, slaptazod*, parool, paroolid
  pasahitz*, lykilorð, pasfhocal, cyfrinair, fjalekalim*, wagwoord, kata laluan, nenosiri, parol, parolu, нууц үг, құпиясөз*, პაროლ*, գաղտնաբառ*, رمز عبور, گذرواژه, পাসওয়ার্ড, கடவுச்சொல்
  парол*, секретн* ключ*, ключ api, api ключ, приватныи ключ, закрытыи ключ, лицензионныи ключ, ключ лицензии, ключ продукта, ключ активации, код активации, токен*
  ключ доступу, ключ ліцензії, код активації, лозинка, таен ключ, κωδικος προσβασης, κωδικος, συνθηματικο, μυστικο κλειδι, κλειδι api, ιδιωτικο κλειδι
  パスワード, パスフレーズ, 暗証番号, 暗号キー, 暗号化キー, トークン, シークレット, 秘密鍵, 秘密キー, APIキー, API キー, アクセスキー, ライセンスキー, プロダクトキー, シリアルキー
  セットアップキー, 認証キー, リカバリーフレーズ, 復元フレーズ, 密码, 密碼, 密钥, 密鑰, 金鑰, 秘钥, 口令, 令牌, 私钥, 私鑰, 授权码, 授權碼, 激活码, 助记词, 助記詞
  비밀번호, 암호, 토큰, 시크릿, 비밀 키, 비밀키, API 키, API키, 액세스 키, 라이선스 키, 제품 키, 인증키, 인증 키, 개인 키, 개인키, 활성화 코드, 복구 문구, 니모닉, 시드 구문
  كلمة المرور, كلمة السر, رمز الوصول, الرمز المميز, المفتاح السري, مفتاح سري, مفتاح API, المفتاح الخاص, مفتاح الترخيص, رمز التفعيل
  סיסמה, סיסמא, סיסמת, מפתח סודי, מפתח API, מפתח פרטי, אסימון, טוקן, מפתח רישיון, קוד הפעלה, รหัสผ่าน, โทเค็น, คีย์ลับ, รหัสลับ, คีย์ API
  mật khẩu, khóa bí mật, khóa api, mã kích hoạt, kata sandi, sandi, kunci rahasia, kunci api, kode aktivasi, पासवर्ड, टोकन, गुप्त कुंजी`)

/** Many other things are called so too. They count beside what has the form of a key. */
export const KEY_WORDS = anyOf(`
  key, keys, secret, secrets, secreto, segreto, segredo, credential, credentials, auth, authorization, bearer, webhook, webhooks, config vars, signature, private, lizenz*, lisens*, licens*, licenc*, licenz*, *schlussel, cle, cles, clave, claves, chiave, chiavi, chave, chaves, *sleutel, *sleutels
  *nyckel, *nycklar, *nøgle, *nøgler, *nøkkel, *nøkler, *avain, klucz*, klic, klice, kluc, *kulcs, cheie, cheia, anahtar*, kljuc, ключ*, κλειδι*, 鍵, 钥, 鑰, مفتاح, المفتاح, מפתח, คีย์, khóa, kunci
  rakt*, atsleg*, voti, votme*, clau, claus, giltz*, *lykill, celes*, ufunguo, გასაღებ*, բանալի*, کلید`)

/** The page says what a long number is, and that it is no secret. */
export const OTHER_WORDS = anyOf(`
  id, ids, sid, uid, uuid, guid, number, numbers, no, nr, reference, commit, commits, tree, blob, revision, checksum, checksums, integrity, sha, sha1, sha256, sha512, sha 1, sha 256, sha 512
  md5, hash, digest, fingerprint, public key, public keys, publishable key, publishable keys, order, transaction, tracking, shipment, parcel, request, serial, version
  isbn, doi, arxiv, iban, bic, imei, vin, ean, sku, part, model, username, user name, host, server
  *nummer, *nummern, *bestellung, *rechnung, *vorgang, prufsumme, offentlicher schlussel, numero, numeros, commande, facture, empreinte, cle publique, numero de serie, pedido, factura
  huella, clave publica, ordine, fattura, impronta, chiave pubblica, encomenda, fatura, chave publica, *factuur, order nr, openbare sleutel, offentlig nyckel
  numer, zamowienie, odcisk, klucz publiczny, cislo, verejny klic, szam, numar, numarası, номер, заказ, отпечаток, открытыи ключ, αριθμος
  番号, 注文, 公開鍵, 编号, 編號, 订单, 訂單, 公钥, 公鑰, 번호, 주문, 공개 키, رقم, الطلب, מספר, הזמנה, หมายเลข, nomor`)

/** What comes in lists whose numbers look like backup codes. */
export const LISTED_WORDS = anyOf(`
  order, orders, booking, bookings, reservation, reservations, trip, trips, ticket, tickets, parcel, parcels, package, packages, part, parts, product, products
  article, articles, invoice, invoices, meter, *bestellung, *bestellungen, buchung, buchungen, reise, reisen, paket, pakete, teil, *teile, artikel, produkt, produkte, vorgang
  commande, commandes, reservations, voyages, billets, colis, pieces, articles, produits, facture, factures, pedido, pedidos, reserva, reservas, viajes, billetes, paquetes, piezas
  ordine, ordini, prenotazione, prenotazioni, viaggi, biglietti, pacchi, ricambi, articoli, encomenda, encomendas, viagens, bilhetes, pecas, bestelling, boeking, boekingen, reizen
  pakketten, onderdelen, bokning*, resor, biljetter, delar, ordre, rejser, billetter, reiser, pakker, tilaus, varaukset, matkat, paketit
  zamowienie, zamowienia, rezerwacje, podroze, bilety, paczka, paczki, czesci, objednavka, objednavky, rezervace, zasilky, dily, rendeles*, csomag*, comanda, comenzi, siparis*
  заказ*, бронировани*, билет*, посылк*, деталь, детали, замовлення, посилк*, παραγγελι*, 注文, 予約, 荷物, 部品, 订单, 訂單, 预订, 包裹, 零件, 주문, 예약, 택배, 부품
  طلب, طلبات, حجز, הזמנה, הזמנות, חבילות, đơn hàng, pesanan`)

/** Of a control that shows a key, copies it, or makes another one. */
export const REVEAL_WORDS = anyOf(`
  show, reveal, unhide, unmask, copy, download, export, create, generate, regenerate, new, add, make, issue, reissue, renew, reset, rotate, roll, request
  anzeigen, zeigen, kopieren, herunterladen, exportieren, erstellen, erzeugen, generieren, neu, neuer, neuen, neues, anlegen, hinzufugen, erneuern, zurucksetzen
  afficher, montrer, voir, copier, telecharger, exporter, creer, generer, regenerer, nouveau, nouvelle, ajouter, renouveler, reinitialiser
  mostrar, ver, revelar, copiar, descargar, exportar, crear, generar, regenerar, nuevo, nueva, anadir, agregar, renovar, restablecer
  mostra, rivela, copia, copiare, scarica, esporta, crea, genera, rigenera, nuovo, nuova, aggiungi, rinnova, reimposta
  exibir, baixar, descarregar, criar, gerar, novo, nova, adicionar, redefinir, tonen, toon, weergeven, kopieren, kopieer, downloaden, aanmaken, maken, genereren, nieuw, nieuwe, toevoegen, vernieuwen
  visa, kopiera, ladda ner, skapa, generera, ny, nytt, lagg till, fornya, aterstall, vis, kopier, kopiér, hent, last ned, opret, opprett, generer, generér, nyt, tilføj, legg til
  nayta, kopioi, lataa, luo, uusi, lisaa, pokaz, pokaż, skopiuj, kopiuj, pobierz, utworz, utwórz, wygeneruj, generuj, nowy, nowe, dodaj, zobrazit, kopirovat, stahnout, vytvorit, generovat, novy, pridat
  megjelenites, mutat, masolas, letoltes, letrehozas, general*, uj, afiseaza, copiaza, descarca, creeaza, genereaza, adauga, goster, kopyala, indir, olustur, olustur*, yeni, ekle, yenile
  показать, скопировать, копировать, скачать, создать, сгенерировать, новыи, добавить, обновить, сбросить, показати, скопіювати, завантажити, створити, згенерувати, новии, додати
  εμφανιση, αντιγραφη, ληψη, δημιουργια, νεο, προσθηκη, 表示, コピー, ダウンロード, 作成, 生成, 発行, 再発行, 新規, 追加, リセット, 显示, 顯示, 查看, 复制, 複製, 下载, 下載, 创建, 建立, 重置, 重新生成, 新建, 添加
  보기, 표시, 복사, 다운로드, 생성, 만들기, 발급, 재발급, 추가, 초기화, إظهار, عرض, نسخ, تنزيل, إنشاء, توليد, جديد, إضافة, הצג, הצגה, העתק, העתקה, הורדה, צור, יצירה, חדש, הוסף
  แสดง, คัดลอก, ดาวน์โหลด, สร้าง, hiển thị, hiện, sao chép, tải xuống, tạo, thêm, tampilkan, salin, unduh, buat, tambah`)

/** They make no difference there. */
export const REVEAL_FILLERS =
  anyOf(`value, values, it, to, the, your, a, an, my, this, now, again, live, all, file, csv, code, clipboard, api
  wert, werte, code, datei, valeur, valeurs, valor, valores, codigo, codice, valore, waarde`)
