"""Starts an office of its own, does there what the studio asks for, and ends it with everything that it has started."""

import contextlib
import ctypes
import hashlib
import json
import os
import pathlib
import queue
import shutil
import signal
import subprocess
import sys
import threading
import time

import uno
import unohelper
from com.sun.star.awt import XCallback
from com.sun.star.beans import PropertyValue
from com.sun.star.connection import NoConnectException

from fonts import installed_fonts

SETTINGS = {
    'Setup/Office': {'ooSetupInstCompleted': True},
    'Setup/Product': {'ooSetupLastVersion': '99.0'},  # A version newer than the last one draws test pictures for seconds.
    # An office that crashes would leave a lock beside its PDF, and the next one could not write it.
    'Office.Common/Misc': {'FirstRun': False, 'ShowTipOfTheDay': False, 'UseLocking': False},
    'Office.Common/Font/Substitution': {'Replacement': True},
    'Office.Common/Security/Scripting': {'DisableMacrosExecution': True, 'BlockUntrustedRefererLinks': True},
    'Office.Impress/Misc/Start': {'EnablePresenterScreen': False, 'EnableSdremote': False},
    'Office.Impress/MultiPaneGUI/SlideSorterBar/Visible': {'ImpressView': False},  # It would draw all slides of a live deck once more.
    # Beside decks that can't be changed it would list all their shapes: with thousands of them that took a second.
    "Office.Views/Windows/org.openoffice.Office.Views:WindowType['simpress/10336']": {'Visible': False},  # The sidebar.
    'Office.Recovery/AutoSave': {'Enabled': False},
    'Office.Recovery/RecoveryInfo': {'Enabled': False},
    # Without SUPPORTSSIGNING. Nobody asks who has signed a deck, and the office would start five other programs to find out.
    "TypeDetection.Filter/Filters/org.openoffice.TypeDetection.Filter:Filter['Impress MS PowerPoint 2007 XML']": {
        'Flags': 'IMPORT EXPORT ALIEN 3RDPARTYFILTER PREFERRED ENCRYPTION PASSWORDTOMODIFY'
    },
}
RESTART = 81  # What a new profile answers at its first start.
TIDY_SECONDS = 60  # Thousands of slides take one or two.

program, folder, *switches = sys.argv[1:]
profile = pathlib.Path(folder, 'profile')
pipe = f'lyr{os.getpid()}'
libc = ctypes.CDLL(None)
office = context = None
commands = queue.SimpleQueue()
afterwards = []  # What nobody has to wait for: it is done once the answer is out.
here = threading.local()  # Whether the office has asked this thread for its part of an errand.


def say(**record):
    sys.stdout.write(json.dumps(record, ensure_ascii=False) + '\n')
    sys.stdout.flush()


def font_pairs():
    """Fonts that others take the place of, whatever the system itself would take."""
    pairs = {'Wingdings': 'OpenSymbol'}  # PowerPoint makes an arrow of "-->" and a face of ":)" that only this font has. The office would show boxes.
    if 'courier new' not in installed_fonts():
        pairs['Courier New'] = 'Wide as Courier New'  # It would take letters that are thicker and have no serifs.
    return ''.join(
        f'<node oor:name="_{number}" oor:op="replace"><prop oor:name="ReplaceFont"><value>{usual}</value></prop>'
        f'<prop oor:name="SubstituteFont"><value>{other}</value></prop><prop oor:name="Always"><value>true</value></prop></node>'
        for number, (usual, other) in enumerate(pairs.items())
    )


def as_text(value):
    return value if isinstance(value, str) else str(value).lower()


def write_settings():
    items = ''.join(
        f'<item oor:path="/org.openoffice.{place}"><prop oor:name="{name}" oor:op="fuse"><value>{as_text(value)}</value></prop></item>'
        for place, entries in SETTINGS.items()
        for name, value in entries.items()
    )
    (profile / 'user').mkdir(parents=True)
    (profile / 'user/registrymodifications.xcu').write_text(
        f'<?xml version="1.0" encoding="UTF-8"?><oor:items xmlns:oor="http://openoffice.org/2001/registry">{items}'
        f'<item oor:path="/org.openoffice.Office.Common/Font/Substitution/FontPairs">{font_pairs()}</item></oor:items>'
    )
    # With these it takes the profile for one whose extensions are in order. Without them it starts twice.
    versions = pathlib.Path(program).with_name('versionrc').read_text()
    for name, text in (('buildid', versions.partition('buildid=')[2].partition('\n')[0]), ('bundled/lastsynchronized', '1'), ('shared/lastsynchronized', '1')):
        mark = profile / 'user/extensions' / name
        mark.parent.mkdir(parents=True, exist_ok=True)
        mark.write_text(text)


def launch():
    return subprocess.Popen(
        [program, f'-env:UserInstallation={profile.as_uri()}', f'--accept=pipe,name={pipe};urp', '--nologo', '--nodefault', '--norestore', *switches],
        # It runs a file of ours, and may not find the system's own Python otherwise. Without the folder of this script: extensions may have "fonts", too.
        env=os.environ | {'PYTHONPATH': ':'.join(sys.path[1:]), 'PYTHONDONTWRITEBYTECODE': '1'},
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
        context.getServiceManager()
    except Exception:
        signal.pause()


def read():
    for line in sys.stdin:
        commands.put(json.loads(line))
    end()


def create(service):
    return context.ServiceManager.createInstanceWithContext(service, context)


def values(**named):
    return tuple(PropertyValue(Name=name, Value=value) for name, value in named.items())


def office_version():
    """As 7.4 or 25.2."""
    provider = create('com.sun.star.configuration.ConfigurationProvider')
    place = values(nodepath='/org.openoffice.Setup/Product')
    return float(provider.createInstanceWithArguments('com.sun.star.configuration.ConfigurationAccess', place).ooSetupVersion)


class Errand(unohelper.Base, XCallback):
    def __init__(self, work):
        self.work = work
        self.outcome = queue.SimpleQueue()

    def notify(self, _):
        here.is_among_windows = True
        try:
            self.outcome.put((self.work(), None))
        except Exception as error:
            self.outcome.put((None, error))
        finally:
            here.is_among_windows = False


def among_windows(work, *values):
    """Lets the office do it on the thread that has its windows: on any other one a film and its window wait for each other."""
    if getattr(here, 'is_among_windows', False):
        return work(*values)  # Another errand would wait for the end of this one.
    errand = Errand(lambda: work(*values))
    create('com.sun.star.awt.AsyncCallback').addCallback(errand, None)
    answer, error = errand.outcome.get()
    if error:
        raise error
    return answer


class Refusal(Exception):
    """The office can't do it; `args` hold a word for the reason."""


def obey(orders):
    """One command a line comes in, one answer a line goes out, both as JSON."""
    global office, context
    write_settings()
    office = launch()
    threading.Thread(target=read, daemon=True).start()
    context = connect()
    remove_pipes()
    threading.Thread(target=watch, daemon=True).start()
    say(event='ready', pid=office.pid)
    while True:
        command = commands.get()
        number, name = command.pop('id'), command.pop('do')
        try:
            say(id=number, **orders[name](**command))
        except Exception as error:
            require_office()
            reason = error.args[0] if isinstance(error, Refusal) else 'failed'
            say(id=number, error=reason, message=f'{type(error).__name__}: {error}')
        while afterwards:
            limit = threading.Timer(TIDY_SECONDS, end)  # The next deck is printed by another office then.
            limit.start()
            with contextlib.suppress(Exception):  # An office that ends meanwhile is told of anyway.
                afterwards.pop()()
            limit.cancel()
