"""An office that the studio steers: one command a line comes in, one answer a line goes out, both as JSON.

Arguments: the office's program, an empty folder for everything that it keeps, and "--headless" where nobody looks at it.
The office never outlives this script, and the script ends with whoever started it: both leave nothing behind."""

import contextlib
import ctypes
import hashlib
import itertools
import json
import os
import pathlib
import queue
import re
import shutil
import signal
import subprocess
import sys
import threading
import time
import unicodedata
import zipfile
from html import unescape
from xml.etree import ElementTree
from xml.sax.saxutils import escape

import uno
import unohelper
from com.sun.star.awt import Size, XCallback
from com.sun.star.beans import PropertyValue
from com.sun.star.connection import NoConnectException
from com.sun.star.document import XDocumentEventListener
from com.sun.star.drawing.TextFitToSizeType import NONE
from com.sun.star.presentation import XSlideShowListener
from com.sun.star.presentation.EffectNodeType import MAIN_SEQUENCE
from com.sun.star.task import XInteractionHandler2

SETTINGS = {
    'Setup/Office': {'ooSetupInstCompleted': True},
    'Setup/Product': {'ooSetupLastVersion': '99.0'},  # A version newer than the last one draws test pictures for seconds.
    'Office.Common/Misc': {'FirstRun': False, 'ShowTipOfTheDay': False},
    'Office.Common/Font/Substitution': {'Replacement': True},
    'Office.Common/Security/Scripting': {'DisableMacrosExecution': True, 'BlockUntrustedRefererLinks': True},
    'Office.Impress/Misc/Start': {'EnablePresenterScreen': False, 'EnableSdremote': False},
    'Office.Recovery/AutoSave': {'Enabled': False},
    'Office.Recovery/RecoveryInfo': {'Enabled': False},
}
# PowerPoint makes an arrow of "-->" and a face of ":)" that only this font has. The office would show boxes.
WINGDINGS = """<item oor:path="/org.openoffice.Office.Common/Font/Substitution/FontPairs"><node oor:name="_0" oor:op="replace">
<prop oor:name="ReplaceFont"><value>Wingdings</value></prop><prop oor:name="SubstituteFont"><value>OpenSymbol</value></prop>
<prop oor:name="Always"><value>true</value></prop></node></item>"""
# The system has none of these, known by a part of their names. It would take wider letters for them, mere signs for "Impact", and
# for code letters that don't stand below each other.
CLOSEST = {
    'Calibri': 'Carlito',  # Also "Calibri Light" and "Calibri (Body)".
    'Comic Sans MS': 'Liberation Sans',
    'Consolas': 'DejaVu Slim Mono',
    'Impact': 'Liberation Sans Narrow',
    'Verdana': 'DejaVu Sans',
    **dict.fromkeys((' Code', ' Console', ' Mono', 'Menlo', 'Monaco', 'Sans Typewriter'), 'DejaVu Sans Mono'),
}
HEAVY = 'Arial Black', 'Impact'
WIDE_SIGNS = ''.join(map(chr, (code for code in range(0x2300, 0x2C00) if unicodedata.east_asian_width(chr(code)) == 'W')))
RARE_SIGNS = '⏭-⏯⏱⏲⏸-⏺Ⓜ⛈⛏⛑⛓⛩⛰⛱⛴⛷-⛹⤴⤵'  # Only emoji fonts have these.
EMOJI = re.compile(f'[\uFE0F\U0001F000-\U0001FAFF{WIDE_SIGNS}{RARE_SIGNS}]')
SIGN = re.compile(f'(?!{EMOJI.pattern})[⁉ℹ↖-↪⌀-⏿▶◀◻◼☀-➿⬅-⬇](?!\uFE0F)')
# What the office can't read, and the next best that it can. Letters whose style has a gradient come black, even one of a single
# colour, as in Microsoft's own templates; a shape with a gradient over a picture comes grey, like the wave of "Concourse".
WITHIN_SHAPE = rb'(?:(?!</p:spPr>).)*'
READABLE = {
    rb'(<a:defRPr\b[^<>]*>(?:<a:ln\b(?:[^<>]*/>|.*?</a:ln>))?)<a:gradFill\b.*?<a:gs\b[^<>]*>(.*?)</a:gs>.*?</a:gradFill>': rb'\1<a:solidFill>\2</a:solidFill>',
    rb'<a:blipFill\b%b</a:blipFill>(%b)<a:effectLst><a:fillOverlay\b[^<>]*>(%b)</a:fillOverlay></a:effectLst>' % ((WITHIN_SHAPE,) * 3): rb'\2\1',
}
# Links would lose their colour. Where nobody can follow them they become text, which keeps it.
LINKS_AS_TEXT = {
    rb'<a:rPr\b(?![^<>]* u=)([^<>]*(?<!/)>(?:(?!</a:rPr>).)*<a:hlinkClick\b)': rb'<a:rPr u="sng"\1',
    rb'(<a:rPr\b[^<>]*(?<!/)>)(?:<a:solidFill>(?:(?!</a:solidFill>).)*</a:solidFill>)?((?:(?!</a:rPr>).)*)<a:hlinkClick\b[^<>]*/>':
        rb'\1<a:solidFill><a:schemeClr val="hlink"/></a:solidFill>\2',
    # One that says more of itself has the colour of its text.
    rb'(<a:rPr\b[^<>]*(?<!/)>(?:(?!</a:rPr>).)*)<a:hlinkClick\b(?:(?!</a:rPr>).)*</a:hlinkClick>': rb'\1',
}
# An arrow that ties two shapes together would leave and meet them elsewhere, and go other ways between them. Shapes stay as they are
# drawn, only curved ones get a kink. A shadow that was taken from a shape would come back.
READABLE_ON_SLIDES = {
    rb'<p:cxnSp>(?!(?:(?!</p:cxnSp>).)*"curved)(.*?)</p:cxnSp>': rb'<p:sp>\1</p:sp>',
    rb'(<a:effectLst/></p:spPr><p:style>(?:(?!</p:style>).)*<a:effectRef idx=")\d': rb'\g<1>0',
}
SLIDES = '{http://schemas.openxmlformats.org/presentationml/2006/main}'
RELATION = '{http://schemas.openxmlformats.org/officeDocument/2006/relationships}id'
MANY_BYTES = 64 * 1024 ** 2
BARELY_SMALLER = 75  # Percent.
LONGEST_ARRIVAL = 3
LONGEST_ANSWER = 0.5
QUICK = 0.3
RESTART = 81  # What a new profile answers at its first start.

program, folder, *switches = sys.argv[1:]
profile = pathlib.Path(folder, 'profile')
pipe = f'lyr{os.getpid()}'
libc = ctypes.CDLL(None)


def say(**record):
    sys.stdout.write(json.dumps(record, ensure_ascii=False) + '\n')
    sys.stdout.flush()


def write_settings():
    items = ''.join(
        f'<item oor:path="/org.openoffice.{place}"><prop oor:name="{name}" oor:op="fuse"><value>{str(value).lower()}</value></prop></item>'
        for place, entries in SETTINGS.items()
        for name, value in entries.items()
    )
    (profile / 'user').mkdir(parents=True)
    (profile / 'user/registrymodifications.xcu').write_text(
        f'<?xml version="1.0" encoding="UTF-8"?><oor:items xmlns:oor="http://openoffice.org/2001/registry">{items}{WINGDINGS}</oor:items>'
    )
    # With these it takes the profile for one whose extensions are in order. Without them it starts twice.
    versions = pathlib.Path(program).with_name('versionrc').read_text()
    for name, text in (('buildid', versions.partition('buildid=')[2].partition('\n')[0]), ('bundled/lastsynchronized', '1'), ('shared/lastsynchronized', '1')):
        mark = profile / 'user/extensions' / name
        mark.parent.mkdir(parents=True, exist_ok=True)
        mark.write_text(text)


def make_code_letters():
    """Most code on slides is set in "Consolas". All letters of one width that the system has are a tenth wider: lines would break anew."""
    place = pathlib.Path(folder, 'fonts')
    place.mkdir()
    for font in pathlib.Path('/usr/share/fonts/truetype/dejavu').glob('DejaVuSansMono*.ttf'):
        letters = font.read_bytes()
        for code in ('latin-1', 'utf-16-be'):
            letters = letters.replace('Sans'.encode(code), 'Slim'.encode(code))
        letters = bytearray(letters)
        # More units to the height of a line make all letters smaller. The other two keep the lines as far apart as they were.
        for table, entry, value in ((b'head', 18, 2243), (b'hhea', 4, 2063), (b'hhea', 6, -563)):
            start = int.from_bytes(letters[letters.index(table) + 8 :][:4], 'big') + entry
            letters[start : start + 2] = value.to_bytes(2, 'big', signed=True)
        (place / font.name).write_bytes(letters)
    return place


def font_rules():
    """Letters as wide as those that a deck names. The system's own choice is so wide that lines break anew and leave their frames."""
    closest = (
        f'<match><test name="family" compare="contains"><string>{part}</string></test>'
        f'<edit name="family" mode="append" binding="same"><string>{other}</string><string>Liberation Sans</string></edit></match>'
        for part, other in CLOSEST.items()
    )
    # The office asks for a font for Hindi whenever it sets Arabic or Hebrew: "©" would leave a hole there, and words would be boxes.
    any_script = '<match><test name="lang" compare="contains"><string>hi</string></test><edit name="lang" mode="delete_all"/></match>'
    heavy = ''.join(
        f'<match><test name="family"><string>{name}</string></test><edit name="weight"><const>bold</const></edit></match>' for name in HEAVY
    )
    narrower = (
        f'<match><test name="family" qual="not_first"><string>{usual} {kind}</string></test>'
        f'<edit name="family" mode="prepend"><string>Liberation {kind}</string></edit></match>'
        for usual in ('DejaVu', 'Noto')
        for kind in ('Sans', 'Serif')
    )
    return any_script + heavy + ''.join(closest), ''.join(narrower)


def leave_personal_data():
    """Decks must not get into the desk's list of what was opened last. Only the fonts are needed of what lies beside it."""
    fonts = pathlib.Path(os.environ.get('XDG_DATA_HOME') or pathlib.Path.home() / '.local/share', 'fonts')
    usual = os.environ.get('FONTCONFIG_FILE', '/etc/fonts/fonts.conf')
    settings = pathlib.Path(folder, 'fonts.conf')
    closest, narrower = font_rules()
    places = ''.join(f'<dir>{escape(str(place))}</dir>' for place in (fonts, make_code_letters()))
    # Otherwise the list of the letters made here would stay among the user's files for good, one more with each start.
    lists = f'<cachedir>{escape(folder)}/font-lists</cachedir>'
    settings.write_text(f'<fontconfig>{lists}{closest}<include>{escape(usual)}</include>{narrower}{places}</fontconfig>')
    os.environ.update(XDG_DATA_HOME=f'{folder}/data', FONTCONFIG_FILE=str(settings))


def launch():
    return subprocess.Popen(
        [program, f'-env:UserInstallation={profile.as_uri()}', f'--accept=pipe,name={pipe};urp', '--nologo', '--nodefault', '--norestore', *switches],
        stdin=subprocess.DEVNULL,
        stdout=subprocess.DEVNULL,
        stderr=subprocess.DEVNULL,
        preexec_fn=lambda: libc.prctl(1, signal.SIGKILL),  # It is killed with this script, however that ends.
    )


def connect():
    global office
    here = uno.getComponentContext()
    resolver = here.ServiceManager.createInstanceWithContext('com.sun.star.bridge.UnoUrlResolver', here)
    while True:
        try:
            return resolver.resolve(f'uno:pipe,name={pipe};urp;StarOffice.ComponentContext')
        except NoConnectException:
            time.sleep(0.02)
        if office.poll() == RESTART:
            office = launch()
        elif office.poll() is not None:
            end()


def remove_pipes():
    """Who is connected stays so, nobody else has to find the office, and one that is killed would leave them."""
    one_office = hashlib.md5(profile.as_uri().encode('utf-16-le')).digest()
    for name in (pipe, 'SingleOfficeIPC_' + ''.join(f'{byte:x}' for byte in one_office)):
        pathlib.Path(f'/tmp/OSL_PIPE_{os.getuid()}_{name}').unlink(missing_ok=True)


def end():
    """Nothing is to be saved, and an office that is asked to go stays while it runs a show."""
    office.kill()
    office.wait()
    remove_pipes()
    shutil.rmtree(folder, ignore_errors=True)
    os.killpg(0, signal.SIGKILL)  # What the office itself has started, and this script.


def watch():
    office.wait()
    end()


def require_office():
    """What fails because the office has gone gets no answer: its end is told instead."""
    try:
        desktop.getImplementationName()
    except Exception:
        signal.pause()


def read():
    for line in sys.stdin:
        commands.put(json.loads(line))
    end()


def create(service):
    return context.ServiceManager.createInstanceWithContext(service, context)


class Refusal(Exception):
    """The office can't do it; `args` hold a word for the reason."""


class Refuser(unohelper.Base, XInteractionHandler2):
    """Answers every question with no. Without it a damaged file opens a dialog, and the call never returns."""

    asked = ''

    def handle(self, request):
        self.handleInteractionRequest(request)

    def handleInteractionRequest(self, request):
        self.asked += type(request.getRequest()).__name__
        for choice in request.getContinuations():  # Asking queryInterface here would crash Python.
            if any(kind.typeName.endswith('.XInteractionAbort') for kind in choice.getTypes()):
                choice.select()
        return True


def values(**named):
    return tuple(PropertyValue(Name=name, Value=value) for name, value in named.items())


def copy_package(path, copy, changed):
    """Copies a package with other contents in some of its entries. Nothing may lie between entries: the office takes that for damage."""
    with zipfile.ZipFile(path) as package, open(path, 'rb') as source, open(copy, 'wb') as target:
        entries = sorted(package.infolist(), key=lambda entry: entry.header_offset)
        ends = [*(entry.header_offset for entry in entries[1:]), package.start_dir]
        kept = [(entry, end) for entry, end in zip(entries, ends) if entry.filename not in changed]
        for entry, end in kept:
            source.seek(entry.header_offset)
            entry.header_offset = target.tell()
            while source.tell() < end:
                target.write(source.read(min(end - source.tell(), 1024 ** 2)))
        with zipfile.ZipFile(target, 'w', zipfile.ZIP_DEFLATED) as copied:
            copied.filelist.extend(entry for entry, _ in kept)
            for name, part in changed.items():
                copied.writestr(name, part)


def make_readable(path, links):
    """Where the office would get colours, arrows or shadows wrong, it gets a copy that it can read."""
    with zipfile.ZipFile(path) as package:
        drawn = re.compile(r'ppt/(presentation\.xml|slide(s|Layouts|Masters)/[^/]+)')
        parts = {name: package.read(name) for name in package.namelist() if drawn.fullmatch(name)}
    readable = dict(parts)
    on_slides = READABLE_ON_SLIDES if links else READABLE_ON_SLIDES | LINKS_AS_TEXT
    for name in parts:
        # A slide may be so long that searching it for the others takes minutes.
        for unread, next_best in (on_slides if name.startswith('ppt/slides/') else READABLE).items():
            readable[name] = re.sub(unread, next_best, readable[name], flags=re.DOTALL)
    changed = {name: part for name, part in readable.items() if part != parts[name]}
    if not changed:
        return {}
    copy = pathlib.Path(folder, 'readable')
    try:
        copy_package(path, copy, changed)
        return {'InputStream': create('com.sun.star.ucb.SimpleFileAccess').openFileRead(copy.as_uri())}
    finally:
        copy.unlink()  # Half a copy on a full disk would leave the office no room for the deck itself.


def slides_in(package):
    links = ElementTree.fromstring(package.read('ppt/_rels/presentation.xml.rels'))
    targets = {link.get('Id'): link.get('Target') for link in links}
    slides = ElementTree.fromstring(package.read('ppt/presentation.xml')).iter(f'{SLIDES}sldId')
    return [package.read('ppt/' + targets[slide.get(RELATION)]) for slide in slides]


def slides_that(may_need_it, deck, path):
    """Asking the office for the shapes of every slide may take longer than everything else together."""
    numbers = range(deck.DrawPages.Count)
    with contextlib.suppress(Exception), zipfile.ZipFile(path) as package:  # Old decks are no archives.
        numbers = [number for number, slide in zip(numbers, slides_in(package)) if may_need_it(slide.decode())]
    return [deck.DrawPages.getByIndex(number) for number in numbers]


def load(path, links=False, **how):
    refuser = Refuser()
    with contextlib.suppress(Exception):  # Old decks are no archives, and the office itself says what is damaged.
        how |= make_readable(path, links)
    try:
        opened = desktop.loadComponentFromURL(pathlib.Path(path).as_uri(), '_blank', 0, values(ReadOnly=True, InteractionHandler=refuser, **how))
    except Exception:
        opened = None
    if opened is None:
        raise Refusal('password' if 'Password' in refuser.asked else 'damaged')
    if not opened.supportsService('com.sun.star.presentation.PresentationDocument'):
        opened.close(True)
        raise Refusal('damaged')
    for slide in slides_that(may_have_smaller_title, opened, path):
        keep_title(slide)
    return opened


def may_have_smaller_title(slide):
    title = re.search(r'<p:ph [^<>]*type="(title|ctrTitle)".*?</p:sp>', slide, re.DOTALL)
    return title and 'fontScale="90000"' in title[0]


def is_within_frame(shape):
    place, size = shape.Position, shape.Size
    shape.TextAutoGrowHeight = True
    needed = shape.Size.Height
    shape.TextAutoGrowHeight = False
    shape.Size, shape.Position = size, place
    return needed <= size.Height


def keep_title(slide):
    """PowerPoint makes a title that is too long a tenth smaller, never more. The office has its own measure: lines break anew, or all is tiny."""
    # Titles stand among the first shapes, and a slide may have hundreds: asking each of them takes long.
    for shape in [slide.getByIndex(number) for number in range(min(slide.Count, 5))]:
        scale = getattr(shape, 'TextFitToSizeScale', 100)
        if not shape.ShapeType.endswith('.TitleTextShape') or scale == 100:
            continue
        usual = shape.TextFitToSize
        sizes = [(part, part.CharHeight) for part in itertools.chain.from_iterable(shape)]
        shape.TextFitToSize = NONE
        for part, size in sizes:
            part.CharHeight = size * 0.9
        # Letters that are wider than the deck's own may need a line more. Then it is better a little smaller than out of its frame.
        if scale >= BARELY_SMALLER and not is_within_frame(shape):
            shape.TextFitToSize = usual
            for part, size in sizes:
                part.CharHeight = size


def texts_of(shape):
    if shape.supportsService('com.sun.star.drawing.GroupShape'):
        return [text for index in range(shape.Count) for text in texts_of(shape.getByIndex(index))]
    if shape.ShapeType.endswith('.TableShape'):  # Tables don't say so among their services.
        table = shape.Model
        return [table.getCellByPosition(*cell) for cell in itertools.product(range(table.Columns.Count), range(table.Rows.Count))]
    return [shape] if getattr(shape, 'String', '') else []


def keep_signs(text):
    """The office takes an emoji for "✔" or "☎", which most fonts lack. This one has them as letters, in the colour of their text."""
    letters = text.String
    for sign in SIGN.finditer(letters):
        place = text.createTextCursor()
        place.gotoStart(False)
        place.goRight(len(letters[: sign.start()].encode('utf-16-le')) // 2, False)
        place.goRight(1, True)
        place.setPropertyValues(('CharFontName', 'CharFontNameAsian', 'CharFontNameComplex'), ('DejaVu Sans',) * 3)


def may_have_signs(slide):
    text = unescape(slide)
    return EMOJI.search(text) or SIGN.search(text) or '/diagram"' in text  # What diagrams say stands elsewhere.


def keep_emoji(deck, slides):
    """The office leaves a hole in a PDF where a letter has colours of its own. Its pictures have them: they take the place of such slides."""
    for slide in slides:
        shapes = [slide.getByIndex(number) for number in range(slide.Count)]
        texts = [text for shape in shapes for text in texts_of(shape)]
        for text in texts:
            keep_signs(text)
        if not any(EMOJI.search(text.String) for text in texts):
            continue
        scale = min(1920 / slide.Width, 1080 / slide.Height)
        size = values(PixelWidth=round(slide.Width * scale), PixelHeight=round(slide.Height * scale))
        picture = pathlib.Path(folder, 'slide.png').as_uri()
        painter = create('com.sun.star.drawing.GraphicExportFilter')
        painter.setSourceDocument(slide)
        painter.filter(values(MediaType='image/png', URL=picture, FilterData=uno.Any('[]com.sun.star.beans.PropertyValue', size)))
        for shape in shapes:
            slide.remove(shape)
        whole = deck.createInstance('com.sun.star.drawing.GraphicObjectShape')
        slide.add(whole)
        whole.Graphic = create('com.sun.star.graphic.GraphicProvider').queryGraphic(values(URL=picture))
        whole.setSize(Size(slide.Width, slide.Height))


def export(path, pdf, links=False):
    """Every slide is a page, hidden ones too: otherwise all numbers after them would be wrong."""
    deck = load(path, links, Hidden=True)
    try:
        keep_emoji(deck, slides_that(may_have_signs, deck, path))
        # Making pictures smaller takes longer than everything else together. Most large decks need it: they aren't printed twice.
        for coarser in (True,) if os.path.getsize(path) > MANY_BYTES else (False, True):
            how = values(ExportHiddenSlides=True, ExportBookmarks=False, ReduceImageResolution=coarser, MaxImageResolution=300)
            filter_data = uno.Any('[]com.sun.star.beans.PropertyValue', how)
            deck.storeToURL(pathlib.Path(pdf).as_uri(), values(FilterName='impress_pdf_Export', FilterData=filter_data))
            if os.path.getsize(pdf) < MANY_BYTES:
                break
        return {'slides': deck.DrawPages.Count}
    finally:
        deck.close(True)


class Errand(unohelper.Base, XCallback):
    def __init__(self, work):
        self.work = work
        self.outcome = queue.SimpleQueue()

    def notify(self, _):
        try:
            self.outcome.put((self.work(), None))
        except Exception as error:
            self.outcome.put((None, error))


def among_windows(work, *values):
    """Lets the office do it on the thread that has its windows: on any other one a film and its window wait for each other."""
    errand = Errand(lambda: work(*values))
    create('com.sun.star.awt.AsyncCallback').addCallback(errand, None)
    answer, error = errand.outcome.get()
    if error:
        raise error
    return answer


def comes_at_click(node):
    """What follows by itself lies deeper, and begins, too, while the office hurries the part that it belongs to."""
    around = node.getParent()
    return around is not None and any((value.Name, value.Value) == ('node-type', MAIN_SEQUENCE) for value in around.UserData)


class Audience(unohelper.Base, XSlideShowListener):
    """Knows what whoever looks at the show has seen so far."""

    def __init__(self):
        self.has_picture = threading.Event()
        self.has_seen_all = False  # Of this slide: the next click leaves it.
        self.has_clicked = False  # Since this slide began.
        self.has_begun = False  # What the last click was to bring.
        self.answer = threading.Event()  # To that click.
        self.clicked_at = 0

    def slideEnded(self, _):
        self.has_picture.clear()

    def slideTransitionStarted(self):
        self.has_picture.clear()
        self.has_seen_all = self.has_clicked = False

    def slideAnimationsEnded(self):
        self.has_seen_all = True
        self.has_picture.set()
        self.answer.set()

    def beginEvent(self, node):
        self.has_picture.set()
        if not self.answer.is_set() and comes_at_click(node):
            self.has_begun = True
            self.answer.set()

    def ignore(self, *news):
        pass

    endEvent = repeat = paused = resumed = slideTransitionEnded = hyperLinkClicked = disposing = ignore


class ShowWatch(unohelper.Base, XDocumentEventListener):
    def documentEventOccured(self, event):
        if event.EventName == 'OnViewClosed':
            end()  # The show has been closed, and nothing else is wanted of this office.

    def disposing(self, event):
        pass


audience = Audience()
document = controller = None
numbers = []  # Of the slides, as the show counts them.


def pages():
    return [document.DrawPages.getByIndex(index) for index in range(document.DrawPages.Count)]


def keep_times(path):
    """The office forgets how long a slide stands that has no effect at its beginning, and would leave one whose film still plays."""
    if not zipfile.is_zipfile(path):
        return
    with zipfile.ZipFile(path) as package:
        for page, slide in zip(pages(), slides_in(package)):
            content = ElementTree.fromstring(slide)
            transition = next(content.iter(f'{SLIDES}transition'), None)
            if transition is not None and transition.get('advTm') and page.Change == 0:
                page.Change, page.HighResDuration = 1, int(transition.get('advTm')) / 1000
            lengths = [time.get('dur', '') for film in content.iter(f'{SLIDES}cmd') for time in film.iter(f'{SLIDES}cTn')]
            page.HighResDuration = max([page.HighResDuration, *(int(length) / 1000 for length in lengths if length.isdigit())])


def has_films(page):
    return any(page.getByIndex(number).ShapeType.endswith('.MediaShape') for number in range(page.Count))


def begins_by_itself(path):
    """Whether a film, song or moving picture has no turn among the effects of its slide. The office begins all of them with the slide, or none."""
    if not zipfile.is_zipfile(path):
        return True
    with zipfile.ZipFile(path) as package:
        names = package.namelist()
        # Last in a slide stands what waits for a click on one of its shapes. Nobody can click there.
        slides = [package.read(name).partition(b'"interactiveSeq"')[0] for name in names if name.startswith('ppt/slides/slide')]
    has_moving_pictures = any(name.lower().endswith('.gif') for name in names)
    return has_moving_pictures or any(len(re.findall(rb'<a:\w+File\b', slide)) > slide.count(b'"playFrom(') for slide in slides)


def brings_films(path):
    if not zipfile.is_zipfile(path):
        return True
    with contextlib.suppress(Exception), zipfile.ZipFile(path) as package:  # The office itself says what is damaged.
        slides = [package.read(name) for name in package.namelist() if name.startswith('ppt/slide') and name.endswith('.xml')]
        return not slides or any(re.search(rb'<a:(video|quickTime)File\b', slide) for slide in slides)
    return True


def open_deck(path):
    global document
    # Never hidden: starting the show of a hidden document kills the office. Decks without films are open sooner on a thread of their own.
    document = among_windows(load, path) if brings_films(path) else load(path)
    with contextlib.suppress(Exception):  # Some packages are made in other ways. Their slides wait for a click.
        keep_times(path)
    show = document.Presentation
    show.IsFullScreen = show.IsShowAll = True
    show.IsMouseVisible = False
    show.AllowAnimations = begins_by_itself(path)
    for page in pages() if show.IsEndless else []:
        if page.Change == 1:  # Nobody clicks where slides pass by themselves.
            for step in next(iter(page.AnimationNode), []):
                step.Begin = 0.0
    for page in [] if show.IsEndless else reversed(pages()):
        page.Change = 0  # No slide passes by itself to the black page behind the last one.
        if page.Visible:
            break
    document.addDocumentEventListener(ShowWatch())
    return {'slides': document.DrawPages.Count}


def begin():
    """Whoever listens only afterwards may miss the first picture, and then waits for it in vain."""
    document.Presentation.start()
    if begun := document.Presentation.getController():
        begun.addSlideShowListener(audience)
    return begun


def start():
    global controller, numbers
    # A show that can't begin with the first slide leaves out all hidden ones.
    has_all = pages()[0].Visible
    numbers = [number for number, page in enumerate(pages(), 1) if has_all or page.Visible]
    first = next((page for page in pages() if page.Visible), document.DrawPages.getByIndex(0))
    transition = first.TransitionType
    first.TransitionType = 0  # Nobody looks yet, and it may take seconds.
    begun = among_windows(begin)
    while not ((controller := document.Presentation.getController()) and controller.isRunning()):
        time.sleep(0.005)
    if not begun:
        controller.addSlideShowListener(audience)
    audience.has_picture.wait(5)
    first.TransitionType = transition
    return state()


def state():
    index = controller.getCurrentSlideIndex()
    return {'slide': numbers[index] if index >= 0 else 0}


def settle(slide, limit):
    """The office answers before the show stands on another slide."""
    until = time.monotonic() + limit
    while controller.getCurrentSlideIndex() == slide and time.monotonic() < until:
        time.sleep(0.01)
    return state()


def go(slide):
    # What the show leaves out can't come: the next one does.
    index = next((index for index, number in enumerate(numbers) if number >= slide), len(numbers) - 1)
    among_windows(controller.gotoSlideIndex, index)
    return state()


def show_at_once(index):
    page = document.DrawPages.getByIndex(numbers[index] - 1)
    transition = page.TransitionType
    page.TransitionType = 0
    controller.gotoSlideIndex(index)
    page.TransitionType = transition


def arrive():
    """The office forgets a click that comes while a slide is still on its way: that one gives up its transition."""
    index = controller.getCurrentSlideIndex()
    if index >= 0 and not audience.has_picture.is_set():
        show_at_once(index)


def click():
    is_quick = time.monotonic() - audience.clicked_at < QUICK
    among_windows(arrive)
    audience.has_picture.wait(LONGEST_ARRIVAL)

    def step():
        # The office tells from the same thread what has been seen, so nothing can come in between.
        leaves = audience.has_seen_all
        slide = controller.getCurrentSlideIndex()
        # A show without hidden slides names the number of its slides as the one behind the last.
        following = controller.getNextSlideIndex()
        has_next = 0 <= following < len(numbers)
        if not leaves or has_next or document.Presentation.IsEndless:
            audience.has_clicked = True
            if is_quick and leaves and has_next:
                show_at_once(following)  # Drawing a transition that nobody wants to see may take seconds.
            else:
                audience.has_begun = False
                audience.answer.clear()
                controller.gotoNextEffect()  # Otherwise a black page would follow.
            return slide, 1 if leaves else 0
        return slide, 0

    slide, limit = among_windows(step)
    # While the last part of a slide still comes in, the office only hurries it, and the click would be lost.
    if not limit and audience.answer.wait(LONGEST_ANSWER) and not audience.has_begun:
        slide, limit = among_windows(step)
    now = settle(slide, limit)
    audience.clicked_at = time.monotonic()
    return now


def click_back():
    slide = controller.getCurrentSlideIndex()
    audience.has_seen_all = False
    audience.has_clicked = True
    among_windows(controller.gotoPreviousEffect)
    return settle(slide, 0.1)


def replay():
    """Films began when nobody looked. They begin again, unless somebody has clicked on since and wants it as it is."""

    def begin_anew():
        index = controller.getCurrentSlideIndex()
        page = document.DrawPages.getByIndex(numbers[index] - 1)
        if not audience.has_clicked and has_films(page):
            show_at_once(index)

    among_windows(begin_anew)
    return state()


def run(wanted):
    controller.resume() if wanted else controller.pause()
    return state()


COMMANDS = {
    'export': export,
    'open': open_deck,
    'start': start,
    'state': state,
    'go': go,
    'next': click,
    'previous': click_back,
    'replay': replay,
    'pause': lambda: run(False),
    'resume': lambda: run(True),
}

commands = queue.SimpleQueue()
write_settings()
leave_personal_data()
office = launch()
threading.Thread(target=read, daemon=True).start()
context = connect()
remove_pipes()
desktop = create('com.sun.star.frame.Desktop')
threading.Thread(target=watch, daemon=True).start()
say(event='ready', pid=office.pid)
while True:
    command = commands.get()
    number, name = command.pop('id'), command.pop('do')
    try:
        say(id=number, **COMMANDS[name](**command))
    except Exception as error:
        require_office()
        reason = error.args[0] if isinstance(error, Refusal) else 'failed'
        say(id=number, error=reason, message=f'{type(error).__name__}: {error}')
