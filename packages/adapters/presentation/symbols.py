"""Bullets, and signs among letters, that the office would show otherwise."""

import re
import unicodedata
from copy import deepcopy
from xml.etree.ElementTree import Element

from elements import find
from fonts import is_installed
from letters import FIXED_WIDTH
from spaces import paragraphs
from tabs import BULLETS


def numbered(rows):
    """The signs of a font by their numbers there, from the first of each row on."""
    return {number: sign for first, signs in rows.items() for number, sign in enumerate(signs, first)}


# Some fonts have signs in the place of letters. This is closest to them among what the system has.
SIGNS_OF = {
    'Wingdings': numbered(
        {
            0x21: '✏✂✁',
            0x28: '☎✆✉✉✉✉✉✉',
            0x3F: '✍✍✌☝☝☟☜☞☝☟✌☺☺☹',
            0x4E: '☠⚑⚑✈☼',
            0x54: '❄✝✞✙✠✡☪☯',
            0x6C: '●❍◼◻◻❑❒⧫⧫◆❖◆⌧',
            0x7A: '⌘❀✿❝❞',
            0x80: '⓪①②③④⑤⑥⑦⑧⑨⑩⓿❶❷❸❹❺❻❼❽❾❿',
            0xA0: '▪○○◉◉◎❍▪◻✦✦★✶✴✹✵',
            0xD5: '⌫⌦◁➢△▽←➲↑↓←→↑↓↖↗↙↘⬅➔⬆⬇⬉⬈⬋⬊⇦⇨⇧⇩⬄⇳⬁⬀⬃⬂▫▫✗✓☒☑',
        }
    ),
    'Wingdings 2': numbered(
        {
            0x3E: '☜☞☚☛☜☞☚☛☝☟☝☟☝☟☝☟',
            0x4F: '✗✓☒☑☒☒',
            0x69: '⓪①②③④⑤⑥⑦⑧⑨⑩⓿❶❷❸❹❺❻❼❽❾❿',
            0x97: '●●○○◎◉◉◉▪▪◼◼◻◻◻◻◻⊡▣▣▣▣◆◆◆◇◇◈◈◈◈◈⧫⧫⧫◊◊',
            0xC8: '+++✚✚✚✚✕✕✕✖✖✖✖' + 17 * '✱' + '✦✦✦✦✦★✶✶✶✶✶✶✶✶',
        }
    ),
    'Wingdings 3': numbered({0x21: '←→↑↓↖↗↙↘', 0x70: '▲▼△▽◀▶◁▷◣◢◤◥◂▸▴▾▲▼◀' + 0x7C * '▶'}),
    'Webdings': numbered({0x33: '◀▶▲▼', 0x3C: '◼●', 0x61: '✓', 0x63: '◻', 0x67: '◼', 0x6E: '●', 0x72: '✗'}),
    **dict.fromkeys(
        ('ZapfDingbats', 'Zapf Dingbats', 'Monotype Sorts'),
        numbered({0x21: map(chr, range(0x2701, 0x275F)), 0x25: '☎', 0x2A: '☛☞', 0x48: '★', 0x6C: '●', 0x6E: '◼', 0x73: '▲▼◆', 0x77: '◗'}),
    ),
    'Symbol': numbered(
        {
            0x21: '!∀#∃%&∋()∗+,−./0123456789:;<=>?≅ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ[∴]⊥_‾αβχδεφγηιϕκλμνοπθρστυϖωξψζ{|}∼',
            0xA0: '€ϒ′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂•÷≠≡≈…⏐⎯↵ℵℑℜ℘⊗⊕∅∩∪⊃⊇⊄⊂⊆∈∉∠∇®©™∏√⋅¬∧∨⇔⇐⇑⇒⇓◊⟨®©™∑⎛⎜⎝⎡⎢⎣⎧⎨⎩⎪ ⟩∫⌠⎮⌡⎞⎟⎠⎤⎥⎦⎫⎬⎭',
        }
    ),
}
# Those of "Wingdings" that only the office itself has, as the signs of the zodiac.
OFFICE_HAS = {*range(0x3C, 0x3F), *range(0x5D, 0x6A), 0x96, *range(0xB0, 0xB7), *range(0xC3, 0xCB), *range(0xCD, 0xD5)}
LIKE_THESE = 'Marlett', 'MT Extra', 'Bookshelf Symbol'
NUMBERED = '\uE000-\uF8FF'  # Letters that each font has its own signs for.

WIDE_SIGNS = ''.join(map(chr, (code for code in range(0x2300, 0x2C00) if unicodedata.east_asian_width(chr(code)) == 'W')))
RARE_SIGNS = '⏭-⏯⏱⏲⏸-⏺Ⓜ⛈⛏⛑⛓⛩⛰⛱⛴⛷-⛹⤴⤵'  # Only emoji fonts have these.
EMOJI = re.compile(f'[\uFE0F\U0001F000-\U0001FAFF{WIDE_SIGNS}{RARE_SIGNS}]')
SIGN = re.compile(f'(?!{EMOJI.pattern})[⁉ℹ↖-↪⌀-⏿▶◀◻◼☀-➿⬅-⬇](?!\uFE0F)')


def has_signs(font):
    return font in SIGNS_OF or font.startswith(LIKE_THESE)


def sign_of(font, letter):
    """What is closest to it, and a font that has that as large, or both as they are. Decks name signs in two ways: by a letter, or by a number of
    their own. Nobody sees a box for one that is unknown here."""
    is_number = re.match(f'[{NUMBERED}]', letter) is not None
    number = ord(letter) - 0xF000 * is_number
    if font == 'Wingdings' and number in OFFICE_HAS:
        return letter, font
    if has_signs(font) and 0x20 <= number < 0x100 or is_number and not is_installed(font):
        sign = SIGNS_OF.get(font, {}).get(number, ' ' if number == 0x20 else '•')
        return sign, 'Arial' if font == 'Symbol' or sign in '•▪●' else 'DejaVu Sans'
    return letter, font


def bullets(part):
    """Each behind what it belongs to."""
    for paragraph in paragraphs(part):
        if (bullet := find(paragraph, 'a:buChar')) is not None:
            yield paragraph, bullet


def unseen_bullets(part):
    """The office would show many as boxes, and others too high. One that somebody has typed has the letters of its text, and so has one that names no
    font, in diagrams and wherever no design names another: it would look for these in that of the theme's own bullets, or take small dots."""
    texts = [text for text in part.iter('p:sp') if find(text, 'p:nvSpPr', 'p:nvPr', 'p:ph') is None]
    without_design = {id(look) for text in (*texts, *part.iter('dsp:sp')) for look in paragraphs(text)}
    for paragraph, bullet in bullets(part):
        font, letter = next((look for look in paragraph if look.tag in ('a:buFont', 'a:buFontTx')), None), bullet.get('char')
        usual = 'Arial' if font is not None or id(paragraph) in without_design else ''
        name = usual if font is None else font.get('typeface', usual).partition(',')[0]  # Web pages name others, too.
        sign, own = sign_of(name, letter) if len(letter) == 1 else (letter, name)
        if (name, letter) == ('Courier New', 'o'):
            sign, own = '○', 'Arial'
        elif letter == '⚫':  # Only emoji fonts have it.
            sign, own = '●', 'Arial'
        elif SIGN.fullmatch(sign):  # It would take the coloured "✔" of an emoji font, and leave a hole in a PDF.
            own = 'DejaVu Sans'
        if own and (sign != letter or font is None or font.get('typeface') != own):
            if font is None:
                paragraph.insert(list(paragraph).index(bullet), font := Element('a:buFont'))
            font.tag, font.attrib = 'a:buFont', {'typeface': own}
            bullet.set('char', sign)
            yield paragraph


def missing_numbers(part):
    """The office doesn't know all kinds of Asian ones, as "一、": lists came without any."""
    for number in part.iter('a:buAutoNum'):
        if re.match('arabic(Db|1|2)|ea1Jpn|hindi', number.get('type')):
            number.set('type', 'arabicPeriod')
            yield number


def numbers_that_go_on(part):
    """Below a line without a bullet PowerPoint counts anew. The office does so where that line has one, be it without a sign."""
    for shape in (*part.iter('p:sp'), *part.iter('a:tc')):
        # Its lines may have bullets without saying so.
        has_bullets = any(part.tag in BULLETS for style in shape.iter('a:lstStyle') for part in style.iter())
        has_design = has_bullets or find(shape, 'p:nvSpPr', 'p:nvPr', 'p:ph') is not None
        is_list = False
        for line in shape.iter('a:p'):
            if (look := find(line, 'a:pPr')) is None:
                look = Element('a:pPr')
            kinds = [part.tag for part in look if part.tag in BULLETS]
            is_list |= 'a:buAutoNum' in kinds
            is_plain = kinds == ['a:buNone'] or not kinds and not has_design
            is_indented = look.get('indent', '' if has_design else '0') != '0'
            if is_list and is_plain and not is_indented and any((letters.text or '').strip() for letters in line.iter('a:t')):
                look[:] = [*(part for part in look if part.tag != 'a:buNone'), Element('a:buChar', char='')]
                if not has_design:
                    look.attrib.setdefault('marL', '0')
                line[:] = [look, *(part for part in line if part is not look)]
                yield line


def touching_bullets(part):
    """Some have no room before their text. One that would stand left of its frame stands at the edge, and the text as far behind it as it should. Decks
    that were made out of a PDF leave none where a second line begins as far left: there the text begins at a tab that nobody typed."""
    for line in part.iter('a:p'):
        look, text = find(line, 'a:pPr'), find(line, 'a:r', 'a:t')
        if text is None or find(look, 'a:buChar') is None and find(look, 'a:buAutoNum') is None:
            continue
        room = -int(look.get('indent', 0))
        if int(look.get('marL', room)) < room:
            look.set('marL', str(room))
            yield line
        elif find(look, 'a:tabLst', 'a:tab') is not None and (look.get('marL'), look.get('indent')) == ('12700', None):
            text.text = f'\t{text.text}'
            yield line


def high_bullets(part):
    """Those of Google Slides have a size of their own. The office would make them as high as their text, and they touched it."""
    for paragraph in part.iter('a:p'):
        bullet, letters = find(paragraph, 'a:pPr', 'a:buSzPts'), find(paragraph, 'a:r', 'a:rPr')
        if None not in (bullet, letters) and letters.get('sz'):
            share = int(bullet.get('val')) / int(letters.get('sz'))
            bullet.tag, bullet.attrib = 'a:buSzPct', {'val': str(round(100_000 * min(max(0.25, share), 4)))}
            yield paragraph


def unseen_signs(part):
    """The office would take emoji for them. These fonts have them as letters, in the colour of their text, and among code as wide as that."""
    fonts = 'a:latin', 'a:ea', 'a:cs'
    for paragraph in part.iter('a:p'):
        for run in [run for run in paragraph if run.tag == 'a:r' and SIGN.search(find(run, 'a:t').text or '')]:
            place = list(paragraph).index(run)
            paragraph.remove(run)
            usual = find(run, 'a:rPr', 'a:latin')
            is_code = usual is not None and any(part in usual.get('typeface', '') for part in FIXED_WIDTH)
            for text in filter(None, re.split(f'({SIGN.pattern})', find(run, 'a:t').text)):
                paragraph.insert(place, piece := deepcopy(run))
                place += 1
                find(piece, 'a:t').text = text
                if SIGN.fullmatch(text):
                    if (letters := find(piece, 'a:rPr')) is None:
                        piece.insert(0, letters := Element('a:rPr'))
                    letters[:] = [look for look in letters if look.tag not in (*fonts, 'a:sym')]
                    letters.extend(Element(font, typeface='DejaVu Sans Mono' if is_code else 'DejaVu Sans') for font in fonts)
            yield paragraph


def unseen_letters(part):
    """Designs draw with signs: where "Wingdings 3" has a coloured corner, a "z" stood beside titles. What somebody has inserted, and the arrow that
    PowerPoint makes of "-->", stand among letters by their numbers: a font of signs is for these alone."""
    for run in part.iter('a:r'):
        font, inserted, text = find(run, 'a:rPr', 'a:latin'), find(run, 'a:rPr', 'a:sym'), find(run, 'a:t')
        name = '' if font is None else font.get('typeface', '').partition(',')[0]
        if text is None or not text.text:
            continue
        if has_signs(name):
            signs = [sign_of(name, letter) for letter in text.text]
            if any(own == name and not sign.isspace() for sign, own in signs):
                continue  # The office has them.
            text.text = ''.join(sign for sign, _ in signs)
            font.attrib = {'typeface': next((own for _, own in signs if own != name), 'Arial')}
            yield run
        elif re.search(f'[{NUMBERED}]', text.text):
            source = name if inserted is None else inserted.get('typeface')
            text.text = re.sub(f'[{NUMBERED}]', lambda letter: sign_of(source, letter[0])[0], text.text)
            yield run
