/** Languages that the voice agent speaks: its code, its name in English, and the country whose flag stands for it. */
const LANGUAGES =
  'af Afrikaans ZA,ar Arabic SA,as Assamese IN,az Azerbaijani AZ,be Belarusian BY,bg Bulgarian BG,bn Bengali BD,' +
  'bs Bosnian BA,ca Catalan ES,cs Czech CZ,cy Welsh GB-WLS,da Danish DK,de German DE,el Greek GR,en English US,' +
  'es Spanish ES,et Estonian EE,fa Persian IR,fi Finnish FI,fr French FR,ga Irish IE,gl Galician ES,gu Gujarati IN,' +
  'ha Hausa NG,he Hebrew IL,hi Hindi IN,hr Croatian HR,hu Hungarian HU,hy Armenian AM,id Indonesian ID,' +
  'is Icelandic IS,it Italian IT,ja Japanese JP,jv Javanese ID,ka Georgian GE,kk Kazakh KZ,kn Kannada IN,' +
  'ko Korean KR,ky Kyrgyz KG,lb Luxembourgish LU,lt Lithuanian LT,lv Latvian LV,mk Macedonian MK,ml Malayalam IN,' +
  'mr Marathi IN,ms Malay MY,ne Nepali NP,nl Dutch NL,no Norwegian NO,pa Punjabi IN,pl Polish PL,ps Pashto AF,' +
  'pt Portuguese PT,pt-br Brazilian Portuguese BR,ro Romanian RO,ru Russian RU,sd Sindhi PK,sk Slovak SK,' +
  'sl Slovenian SI,so Somali SO,sr Serbian RS,sv Swedish SE,sw Swahili KE,ta Tamil IN,te Telugu IN,th Thai TH,' +
  'tl Filipino PH,tr Turkish TR,uk Ukrainian UA,ur Urdu PK,vi Vietnamese VN,zh Chinese CN';

const REGIONAL_A = 0x1f1e6;
const TAG_SPACE = 0xe0000;

/** Two regional letters make a country's flag; a part of a country has a black flag with its letters as hidden tags. */
function flagOf(country: string): string {
  if (country.length === 2) {
    return String.fromCodePoint(...[...country].map((letter) => REGIONAL_A + letter.charCodeAt(0) - 65));
  }
  const tags = [...country.toLowerCase().replace('-', '')];
  return String.fromCodePoint(0x1f3f4, ...tags.map((sign) => TAG_SPACE + sign.charCodeAt(0)), 0xe007f);
}

export interface VoiceLanguage {
  code: string;
  label: string;
  flag: string;
}

export const ELEVENLABS_SUPPORTED_LANGUAGES: readonly VoiceLanguage[] = LANGUAGES.split(',').map((line) => {
  const [code = '', ...rest] = line.split(' ');
  const country = rest.pop() ?? '';
  return { code, label: rest.join(' '), flag: flagOf(country) };
});
