"""XML as elements whose names stand as decks write them: "a:rPr"."""

from xml.etree import ElementTree
from xml.parsers import expat


def refuse(*_):
    """Few declarations can make a small file take all memory."""
    raise ValueError('No office writes declarations.')


def parse(xml):
    """ElementTree's own reader gives other prefixes to names, and decks refer to theirs: in "Requires" they tell who can read a part."""
    tree = ElementTree.TreeBuilder()
    parser = expat.ParserCreate()
    parser.buffer_text = True
    parser.StartElementHandler, parser.EndElementHandler, parser.CharacterDataHandler = tree.start, tree.end, tree.data
    parser.StartDoctypeDeclHandler = refuse
    parser.Parse(xml, True)
    return tree.close()


def to_xml(tree):
    return ElementTree.tostring(tree, 'utf-8', xml_declaration=True)


def find(element, *names):
    """The first child of the first name, of that the first one of the next name, and so on, or nothing."""
    for name in names:
        if element is not None:
            element = next((child for child in element if child.tag == name), None)
    return element
