#include "Toolkits/Storage/Testing/TestStorage.h"

#include <Ostrakit/Ostrakit.h>

#include <filesystem>
#include <stdexcept>

#include "Primitives/Xerces/Xerces.h"
#include "Testing/RecordedSource.h"
#include "Toolkits/Storage/Server/StorageServerToolkit.h"
#include "Toolkits/ToolkitCreators.h"

using namespace NmDatabase;
using namespace NmToolkit;
using NmTimeStamp::CmTimeStamp;

ImToolkit* CreateInstance(const char* description) {
    const auto root = NmXerces::CmXmlWrapper::LoadXml(description)->GetDocumentElement();
    std::string type, provider;
    root->GetAttributeValue("type", type);
    root->SelectSingleNode("provider")->GetValue(provider);
    try {
        if (provider == "zkr") return CreateProcessingSourceToolkit(description);
        if (provider == "qtd") return CreateQTDToolkit(description);
        if (provider == "zfork") return CreateZFORKToolkit(description);
        if (provider == "vr") return CreateVideoRendererToolkit(description);
        if (provider == "chrec") return CreateChRecCompositeToolkit(description);
        if (provider != "qvks") return NmTesting::CreateScriptedSource(description);
        return type == "export" ? CreateQVKStorageExportToolkit(description) : CreateQVKStorageToolkit(description);
    } catch (const NmError::CmError&) {
        return nullptr;
    }
}

void DeleteInstance(ImToolkit* toolkit) { delete toolkit; }

namespace NmTesting {
namespace {

constexpr char Lookup[] =
    "<toolkit type='generic'><provider>qtd</provider><config><lookup name='db'/></config></toolkit>";

std::string DescribeStorage(const std::string& configuration) {
    return "<toolkit type='source'><provider>qvks</provider><config>" + configuration + "</config></toolkit>";
}

int IndexOf(std::int64_t time) { return static_cast<int>((time - ClipBeginTime) / 40); }

}  // namespace

CmClip MakePictures(int first, int end, std::size_t size) {
    CmClip clip;
    for (int i = first; i < end; ++i) {
        std::string text = "the picture number " + std::to_string(i);
        text.resize(size, '.');
        const std::vector<std::uint8_t> payload(text.begin(), text.end());
        clip.push_back(MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, payload, TimeOf(i), TimeOf(i - i % 5)));
    }
    return clip;
}

CmClip Join(CmClip first, const CmClip& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

std::unique_ptr<ImToolkit> CreateToolkit(const std::string& description) {
    std::unique_ptr<ImToolkit> toolkit(CreateInstance(description.c_str()));
    if (!toolkit) throw std::runtime_error("No toolkit for " + description);
    return toolkit;
}

std::string DescribeBankSource(const std::string& path, const std::string& table, const std::string& bank) {
    return DescribeStorage("<table><name>" + table + "</name><bank><path>" + path + "</path>" + bank +
                           "</bank></table>");
}

CmTestServer::CmTestServer(std::uint16_t port)
    : mPort(port),
      mDictionary(Create<ImDictionaryToolkit>("<toolkit type='generic'><provider>qtd</provider><config/></toolkit>")) {
    Start();
}

void CmTestServer::Start() {
    const std::string socket =
        "<socket_communication><port_number>" + std::to_string(mPort) + "</port_number></socket_communication>";
    mDictionary->Add("db",
                     DescribeStorage("<database_server><banks><bank><path>" + GetBank() + "</path></bank></banks>" +
                                     (mPort != 0 ? socket : "") + "</database_server>"));
}

void CmTestServer::Restart(const std::string& copy) {
    mDictionary->Remove("db");
    if (!copy.empty()) {
        std::filesystem::remove_all(GetBank());
        std::filesystem::rename(copy, GetBank());
    }
    Start();
}

CmTestServer::~CmTestServer() { mDictionary->Remove("db"); }

CmServer* CmTestServer::GetServer() const {
    return dynamic_cast<CmQVKStorageServerToolkit&>(*Create<ImCompositeToolkit>(Lookup)->GetInnerToolkit()).GetServer();
}

std::string CmTestServer::DescribeSource(const std::string& table, const std::string& attributes) const {
    return DescribeStorage(std::string("<get_source>") + Lookup + "<table " + attributes + ">" + table +
                           "</table></get_source>");
}

CmTestRecording::CmTestRecording(const CmTestServer& server, const std::string& name, SmOptions options)
    : connection(server.GetServer()) {
    CmClientTable* const table =
        connection->CreateTable({.name = name, .bankDirectory = server.GetBank(), .columns = SmColumnSet::Standard});
    if (options == Signed) connection->SignTable(name, SmSignTable::Yes);
    mCursor = table->OpenTableWriteCursor(SmWriteMode::Recording);
}

void CmTestRecording::Write(const char* column, CmRecord record, bool state) {
    const CmColumnId id = mCursor->GetColumnId(column);
    const SmRecordToWrite toWrite{&record, state};
    mCursor->AddRecords({&id, 1}, {&toWrite, 1});
}

CmTestRecording& CmTestRecording::Add(const CmClip& packets, std::size_t length) {
    std::vector<SmRecordData> parts;
    for (const SmClipPacket& packet : packets) {
        parts.push_back(
            {CmTimeStamp(packet.time), CmTimeStamp(packet.time), 0, packet.bytes.size(), packet.bytes.data()});
        if (parts.size() < length && &packet != &packets.back()) continue;
        Write(MediaColumnName, length == 0 ? CmRecord(parts.front()) : CmRecord(parts));
        parts.clear();
    }
    return *this;
}

CmTestRecording& CmTestRecording::AddMotion(std::int64_t begin, std::int64_t end) {
    return AddRecord(MotionColumnName, begin, {}, true).AddRecord(MotionColumnName, end, {}, false);
}

CmTestRecording& CmTestRecording::AddRecord(const char* column, std::int64_t time,
                                            std::span<const std::uint8_t> payload, bool state) {
    Write(column, CmRecord(SmRecordData{CmTimeStamp(time), CmTimeStamp(time), 0, payload.size(), payload.data()}),
          state);
    return *this;
}

CmTestPlayer::CmTestPlayer(const std::string& description, const std::set<std::string>& requested)
    : source(Create<ImPlaybackSourceToolkit>(description)) {
    source->Connect(requested, provided, 0);
}

std::unique_ptr<ImData> CmTestPlayer::Get() {
    ImData* data = nullptr;
    if (source->GetData(data) != StatusSuccess || data == nullptr)
        throw std::runtime_error("GetData delivered nothing");
    return std::unique_ptr<ImData>(data);
}

std::int64_t CmTestPlayer::At(std::uint32_t moveStatus) {
    return moveStatus == StatusSuccess ? IndexOf(Get()->GetBeginTimeStamp()) : -1;
}

std::vector<std::unique_ptr<ImData>> CmTestPlayer::Walk() {
    std::vector<std::unique_ptr<ImData>> items;
    for (auto status = source->MoveFirst(); status == StatusSuccess; status = source->MoveNext())
        items.push_back(Get());
    return items;
}

CmClip CmTestPlayer::PlayAll() {
    CmClip clip;
    for (const auto& item : Walk()) {
        for (const ImMediaData* element : ElementsOf(*item)) {
            const std::uint8_t* const bytes = element->GetDataPointer();
            clip.push_back({{bytes, bytes + element->GetDataSize()},
                            static_cast<std::size_t>(element->GetMediaBodyPointer() - bytes),
                            element->GetBeginTimeStamp()});
        }
    }
    return clip;
}

std::vector<int> CmTestPlayer::FindMotion() {
    std::vector<int> pictures;
    for (const auto& item : Walk())
        for (const ImMediaData* element : ElementsOf(*item))
            if (ValueOf<ImBooleanProperty>(*element, PropertyKeys::HasMotion).value())
                pictures.push_back(IndexOf(element->GetBeginTimeStamp()));
    return pictures;
}

std::string ListPeriods(const std::string& description, const std::string& column) {
    std::string text;
    for (const auto& item : CmTestPlayer(ReplaceAll(description, "<table", "<table column='" + column + "'")).Walk()) {
        const auto& period = dynamic_cast<const ImSequenceInfoData&>(*item);
        text += (text.empty() ? "" : " ") + std::to_string(IndexOf(period.GetSequenceBeginTimeStamp())) + "-" +
                std::to_string(IndexOf(period.GetSequenceEndTimeStamp()));
    }
    return text;
}

}  // namespace NmTesting
